/*
 * Builds flat lists of tool calls in which some calls belong to a sub-agent. Compact rows are
 * turned into activities, and a list of children is then placed behind its parent, linked by the
 * parent's tool use id and moved one level deeper. Applying this step to its own result gives
 * deeper nesting. Lists are built from the inside out, because a parent can only adjust children
 * that already exist.
 */
import type { ActivityItem } from '@zorva-agent/ui/tools/activity.ts';
import { toolActivity } from './activities.ts';

/** A tool call. Without a result, it is still running. */
type Row = [id: string, toolUseId: string, age: number, tool: string, input: Record<string, unknown>, result?: string];

/**
 * The status follows from the result. The row write-1 has none, so it is running, as is its parent
 * task-2, while the other children of task-2 are completed. An empty result would count as none.
 */
function call([id, toolUseId, age, tool, input, content]: Row): ActivityItem {
  return toolActivity(id, age, tool, input, { toolUseId, content, status: content ? 'completed' : 'running' });
}

/** Returns the call that starts a sub-agent, followed by the calls of the sub-agent. */
function task(row: Row, children: ActivityItem[]): ActivityItem[] {
  // Children refer to the parent's toolUseId and not to its id, so the link for task-1 is
  // task-parent-1.
  const parent = call(row);
  // The order of the spread matters. parentId comes before it, so a grandchild keeps the parent it
  // already has; depth comes after it, so it grows at each level. In deepNestedActivities,
  // read-deep first gets the parent task-inner-id and depth 1. The outer call then leaves that
  // parent and raises the depth to 2, while task-inner itself gets task-outer-id and depth 1.
  return [parent, ...children.map((child) => ({ parentId: parent.toolUseId, ...child, depth: child.depth + 1 }))];
}

/**
 * The rest parameter gives the literal rows the tuple type, so a missing field or a wrong order of
 * types is a compile error.
 */
const calls = (...rows: Row[]) => rows.map(call);
/**
 * Takes a path relative to the sample project, without a leading slash, because the prefix already
 * ends with one.
 */
const file = (path: string) => ({ file_path: `/shop/${path}` });
/**
 * The input of the calls that start a sub-agent.
 */
const agent = (description: string, type: string) => ({ description, subagent_type: type });
const shell = (command: string, description: string) => ({ command, description });

// oxfmt-ignore
export const flatActivities = calls(
  ['tool-1', 'read-1', 3, 'Read', file('src/Basket.tsx'), 'File contents...'],
  ['tool-2', 'grep-1', 2, 'Grep', { pattern: 'useBasket', path: 'src/' }, '15 matches found'],
  ['tool-3', 'edit-1', 1, 'Edit', file('src/Basket.tsx'), 'File updated'],
);

// oxfmt-ignore
export const nestedActivitiesCompleted = task(
  ['task-1', 'task-parent-1', 5, 'Task', agent('Explore codebase structure', 'Explore'), 'Exploration complete'],
  calls(
    ['read-1', 'read-child-1', 4.5, 'Read', file('package.json'), '{ "name": "shop", "version": "2.4.0" }'],
    ['glob-1', 'glob-child-1', 4, 'Glob', { pattern: 'src/**/*.tsx' }, '24 files matched'],
    ['grep-1', 'grep-child-1', 3.5, 'Grep', { pattern: 'export function' }, '156 matches'],
    ['read-2', 'read-child-2', 3, 'Read', file('src/main.tsx'), 'Entry point file...'],
  ),
);

// oxfmt-ignore
export const nestedActivitiesInProgress = task(
  ['task-2', 'task-parent-2', 3, 'Task', agent('Implement new feature', 'general-purpose')],
  calls(
    ['read-3', 'read-child-3', 2.5, 'Read', file('src/Button.tsx'), 'Component file...'],
    ['edit-2', 'edit-child-1', 2, 'Edit', file('src/Button.tsx'), 'Added onClick handler'],
    ['write-1', 'write-child-1', 0.5, 'Write', file('src/Wishlist.tsx')],
  ),
);

// oxfmt-ignore
export const multipleNestedTasks = [
  ...task(['task-a', 'task-a-id', 10, 'Task', agent('Analyze code quality', 'Explore'), 'Analysis complete'], calls(
    ['grep-a1', 'grep-a1-id', 9.5, 'Grep', { pattern: 'TODO|FIXME' }, '23 issues found'],
    ['read-a1', 'read-a1-id', 9, 'Read', file('src/legacy/Cart.tsx'), 'Legacy code...'],
  )),
  ...task(['task-b', 'task-b-id', 5, 'Task', agent('Fix identified issues', 'general-purpose'), 'Issues fixed'], calls(
    ['edit-b1', 'edit-b1-id', 4.5, 'Edit', file('src/legacy/Cart.tsx'), 'Removed deprecated code'],
    ['bash-b1', 'bash-b1-id', 4, 'Bash', shell('npm run lint:fix', 'Auto-fix linting issues'), 'Fixed 12 issues'],
    ['write-b1', 'write-b1-id', 3.5, 'Write', file('src/Basket.tsx'), 'Created new component'],
  )),
];

// oxfmt-ignore
export const deepNestedActivities = task(
  ['task-outer', 'task-outer-id', 8, 'Task', agent('Refactor authentication', 'Plan'), 'Refactoring complete'],
  [
    ...task(
      ['task-inner', 'task-inner-id', 7.5, 'Task', agent('Implement OAuth flow', 'general-purpose'), 'OAuth implemented'],
      calls(
        ['read-deep', 'read-deep-id', 7, 'Read', file('src/auth/oauth.ts'), 'OAuth config...'],
        ['edit-deep', 'edit-deep-id', 6.5, 'Edit', file('src/auth/oauth.ts'), 'Added PKCE support'],
        ['write-auth', 'write-auth-id', 6, 'Write', file('src/auth/callback.ts'), 'Created callback handler'],
      ),
    ),
    call(['bash-test', 'bash-test-id', 5, 'Bash', shell('npm test', 'Run auth tests'), 'All tests passed']),
  ],
);
