/*
 * Provides complete recorded turns in which an agent works with files, command-line programs and
 * online services. A turn is written as a list of steps that do not yet know their place;
 * recording the list gives each step its id and age and adds the finished answer. This lets one
 * step appear in several turns. The commands and requests are just data for display, and nothing
 * here runs them.
 */
import type { ActivityItem, ResponseContent } from '@zorva-agent/ui/chat/turn-utils.ts';
import { shellActivity, sourceActivity, toolActivity } from './activities.ts';
import deploymentAnswer from './texts/deployment-answer.md?raw';
import incidentAnswer from './texts/incident-answer.md?raw';
import supportAnswer from './texts/support-answer.md?raw';

/** A recorded turn, and the user's message that started it. */
export interface Workflow {
  userMessage?: string;
  /**
   * Oldest first, in the order of the steps they were made from.
   */
  activities: ActivityItem[];
  response?: ResponseContent;
}

/**
 * A step waits for its id and age, which depend on its position in a turn. Each call creates a new
 * activity, so turns that share a step do not share an object.
 */
type Step = (id: string, age: number) => ActivityItem;
type Input = Record<string, unknown>;

/**
 * The keys are also used to look up the icon in nativeToolIcons, so a new program needs an entry
 * there under the same key.
 */
const PROGRAMS = {
  git: 'Git',
  npm: 'npm',
  github: 'GitHub',
  jest: 'Jest',
  eslint: 'ESLint',
  docker: 'Docker',
  kubernetes: 'Kubernetes',
  terraform: 'Terraform',
  postgresql: 'PostgreSQL',
};
/**
 * A key serves three purposes: it selects the label, selects the icon in sourceIcons, and forms
 * the server part of the tool name. With slack and slack_send_message, the tool name is
 * mcp__slack__slack_send_message.
 */
const SERVICES = {
  sentry: 'Sentry',
  slack: 'Slack',
  playwright: 'Playwright',
  gmail: 'Gmail',
  stripe: 'Stripe',
  clickup: 'ClickUp',
};

/**
 * For calls to the agent's own tools. Without an intent, the activity's intent is undefined.
 */
function tool(name: string, input: Input, intent?: string): Step {
  return (id, age) => toolActivity(id, age, name, input, { intent });
}

/**
 * The icon key also determines the program's label, independently of the command: the step that
 * runs `npm test -- --coverage preferences` is labelled Jest. shellActivity uses the description
 * twice, as part of the input and as the intent.
 */
function shell(icon: keyof typeof PROGRAMS, description: string, command: string): Step {
  return (id, age) => shellActivity(id, age, { program: PROGRAMS[icon], icon, command, description });
}

/**
 * Works in three stages: first the service and its tool, then what one particular request does,
 * and last the id and age. Stopping after the first stage gives a reusable function such as
 * `slack`; a tool that is needed once is called with both argument lists in a row.
 */
function source(slug: keyof typeof SERVICES, name: string) {
  const call = { service: SERVICES[slug], icon: slug, toolName: `mcp__${slug}__${name}` };
  // The label comes before the intent. Both are strings, so swapping them would not be a compile
  // error.
  return (displayName: string, intent: string, input: Input): Step =>
    (id, age) =>
      sourceActivity(id, age, { ...call, displayName, intent, input });
}

/**
 * Creates a turn from steps. Each step begins five seconds after the previous one, and the last one began five seconds
 * ago.
 */
function record(name: string, userMessage: string, answer: string, steps: Step[]): Workflow {
  // For the twelve steps of incidentResponse, the ages run from 60 down to 5 seconds, and the ids
  // from incident-1 to incident-12. Adding a step at the end makes all earlier ones five seconds
  // older. The name is the prefix of the ids, so turns recorded under the same name have to stay
  // in separate lists.
  const activities = steps.map((step, index) => step(`${name}-${index + 1}`, (steps.length - index) * 5));
  // The answer is marked as finished, which fits the steps, since the helpers leave them at the
  // default status completed.
  return { userMessage, activities, response: { text: answer, isStreaming: false } };
}

const slack = source('slack', 'slack_send_message');
const gmail = source('gmail', 'api_gmail');
const stripe = source('stripe', 'api_stripe');
/**
 * The stage names both the directory of the manifests and the namespace. The second command waits
 * for the rollout and is reached just when the first one succeeds.
 */
const rollOut = (stage: string) =>
  `kubectl apply -f k8s/${stage} -n ${stage} && kubectl rollout status deployment/storefront -n ${stage}`;

/**
 * Read first and edited later in the incident, so both steps have to name the same file.
 */
const VALIDATOR = '/src/services/auth/jwt-validator.ts';
/**
 * Serves as the commit message and as the title of the pull request. Both commands put it in
 * double quotes, so it must not contain a double quote or a character that a shell expands there,
 * such as a dollar sign.
 */
const HOTFIX = 'fix(auth): rotate the signing key hourly (PROD-4521)';
/**
 * The build and the push have to use the same tag, or the push would refer to an image that the
 * build did not create.
 */
const IMAGE = 'registry.example.com/storefront/preferences:1.2.0';
/**
 * Occurs in four steps. The customer search and the SQL query put it in single quotes, so it must
 * not contain one.
 */
const CUSTOMER = 'noa@example.com';

/**
 * The steps tell a story whose order matters: the issue is read, the team is alerted, the cause is
 * found and edited, and the branch exists before the commit, which comes before the pull request.
 * The edit changes the interval from 86400 to 3600, which is the hourly rotation that the commit
 * message names.
 */
export const incidentResponse = record(
  'incident',
  "There's a spike in errors on the dashboard. Can you investigate and fix the issue?",
  incidentAnswer,
  [
    source('sentry', 'sentry_get_issue')(
      'Get Issue Details',
      'Fetching error details and stack trace for authentication failure',
      { issue_id: 'PROD-4521' },
    ),
    slack('Post Alert', 'Alerting the engineering team about the production incident', {
      channel: '#incidents',
      text: '🚨 P1: the authentication service answers with 500 errors. Looking into it.',
    }),
    tool('Read', { file_path: VALIDATOR }),
    tool(
      'Grep',
      { pattern: 'TokenExpiredError', path: 'src/' },
      'Searching for all occurrences of TokenExpiredError handling',
    ),
    tool('Read', { file_path: '/config/jwt-config.json' }),
    tool('Edit', {
      file_path: VALIDATOR,
      old_string: 'const KEY_ROTATION_INTERVAL = 86400;',
      new_string: 'const KEY_ROTATION_INTERVAL = 3600; // PROD-4521',
    }),
    shell('git', 'Creating hotfix branch for the authentication fix', 'git switch -c hotfix/key-rotation-4521'),
    shell('npm', 'Running authentication service tests', 'npm test -- auth'),
    shell(
      'git',
      'Committing hotfix and pushing to remote',
      `git add -A && git commit -m "${HOTFIX}" && git push -u origin HEAD`,
    ),
    shell(
      'github',
      'Creating pull request for the hotfix',
      `gh pr create --title "${HOTFIX}" --body "## Summary\nKeys expired mid-rotation.\n## Changes\nRotate hourly." --label hotfix,p1`,
    ),
    slack('Update Status', 'Updating the team with fix status and PR link', {
      channel: '#incidents',
      text: '✅ Hotfix #1847 is ready for review. Clock skew let a key expire mid-rotation.',
    }),
    source('sentry', 'sentry_update_issue')(
      'Update Issue Status',
      'Marking the Sentry issue as resolving with PR reference',
      { issue_id: 'PROD-4521', status: 'resolving' },
    ),
  ],
);

/**
 * Sixteen steps, so the first has the age 80 seconds. The image is built before it is pushed and
 * pushed before it is rolled out, and staging is rolled out and tested before production. Keep
 * this order when adding steps, since the ages follow from it.
 */
export const deployment = record(
  'deploy',
  'Deploy the new user authentication feature to production with full CI/CD pipeline.',
  deploymentAnswer,
  [
    tool('Read', { file_path: '/docs/features/user-preferences-api.md' }),
    shell('git', 'Checking current branch status and recent commits', 'git status && git log --oneline -5'),
    tool('Write', { file_path: '/src/api/routes/preferences.ts', content: '// The preferences endpoint' }),
    tool('Edit', {
      file_path: '/src/api/index.ts',
      old_string: '// Routes',
      new_string: "// Routes\nimport { preferences } from './routes/preferences';",
    }),
    tool('Write', {
      file_path: '/src/components/preferences/PreferencesPanel.tsx',
      content: '// The preferences panel',
    }),
    shell('npm', 'Installing the fetching and schema libraries', 'npm install @example/fetcher @example/schema'),
    shell('jest', 'Running unit tests with coverage for preferences feature', 'npm test -- --coverage preferences'),
    shell('eslint', 'Running ESLint and fixing what it can', 'npm run lint -- --fix'),
    shell('docker', 'Building Docker container image for deployment', `docker build -t ${IMAGE} .`),
    shell('docker', 'Pushing container image to Google Container Registry', `docker push ${IMAGE}`),
    shell('kubernetes', 'Deploying to staging cluster and waiting for rollout', rollOut('staging')),
    source('playwright', 'playwright_navigate')('E2E Tests', 'Running E2E tests against staging environment', {
      url: 'https://staging.example.com/preferences',
    }),
    shell(
      'terraform',
      'Applying infrastructure changes for new API endpoint',
      'terraform plan -out=release.plan && terraform apply release.plan',
    ),
    shell('kubernetes', 'Deploying to production cluster', rollOut('production')),
    slack('Announce Deployment', 'Announcing successful deployment to the team', {
      channel: '#deployments',
      text: '🚀 Version 1.2.0 is live in production.',
    }),
    gmail('Send Release Notes', 'Sending release notes to stakeholders', {
      path: '/users/me/messages/send',
      method: 'POST',
      body: { to: 'stakeholders@example.com', subject: 'v1.2.0 Release Notes' },
    }),
  ],
);

/**
 * The lookups come first and the refund follows once the invoices, the database and the error
 * reports have been consulted. Requests that read carry a `query` or nothing, and those that write
 * carry a `body`. In the database command, $DATABASE_URL has no braces, so it stays in the text as
 * a shell variable and is not filled in by the template.
 */
export const customerSupport = record(
  'support',
  'I got an email from a customer about a billing issue. Can you help resolve it?',
  supportAnswer,
  [
    gmail('Read Email', 'Reading customer complaint email about billing issue', {
      path: '/users/me/messages/message-311',
      method: 'GET',
    }),
    stripe('Search Customer', 'Looking up customer account and subscription details', {
      path: '/v1/customers/search',
      method: 'GET',
      query: { query: `email:'${CUSTOMER}'` },
    }),
    stripe('Get Subscription', 'Fetching detailed subscription information', {
      path: '/v1/subscriptions/subscription-88',
      method: 'GET',
    }),
    stripe('List Invoices', 'Retrieving recent invoices to verify billing issue', {
      path: '/v1/invoices',
      method: 'GET',
      query: { customer: 'customer-1042', limit: 5 },
    }),
    shell(
      'postgresql',
      'Querying customer account data from database',
      `psql "$DATABASE_URL" -c "SELECT * FROM users WHERE email = '${CUSTOMER}'"`,
    ),
    source('sentry', 'sentry_search_issues')('Search Issues', 'Checking for any errors affecting this customer', {
      query: `is:unresolved user.email:${CUSTOMER}`,
    }),
    source('clickup', 'clickup_create_task')('Create Task', 'Creating support ticket for tracking and follow-up', {
      list_id: 'support-queue',
      name: 'Double charge: Noa Tesseri',
      description: 'Noa was charged twice for the January subscription.',
      priority: 2,
    }),
    slack('Send Message', 'Escalating to billing engineering team for investigation', {
      channel: '#billing-engineering',
      text: "⚠️ customer-1042 got invoice-502 twice. Could somebody read the processor's logs?",
    }),
    stripe('Create Refund', 'Processing refund for the duplicate charge', {
      path: '/v1/refunds',
      method: 'POST',
      body: { charge: 'charge-9107', reason: 'duplicate' },
    }),
    gmail('Create Draft', 'Drafting apology and resolution email to customer', {
      path: '/users/me/drafts',
      method: 'POST',
      body: { to: CUSTOMER, subject: 'Re: Your refund is on its way', body: 'Dear Noa, we are sorry...' },
    }),
  ],
);

const MIX_ANSWER = "I've completed the requested operations. All tasks have been processed successfully.";
/**
 * This step and the next two are shared by both short turns. gitStatus becomes simple-2 with the
 * age 10 in threeSteps, but simple-3 with the age 20 in simpleMix.
 */
const readButton = tool('Read', { file_path: '/src/components/Button.tsx' });
const gitStatus = shell('git', 'Checking repository status', 'git status');
const greetTeam = slack('Send Message', 'Sending a message to the team', { channel: '#general', text: 'Hello team!' });

export const threeSteps = record(
  'simple',
  'Read the Button component, check git status, and post to Slack.',
  MIX_ANSWER,
  [readButton, gitStatus, greetTeam],
);

/**
 * Has the same id prefix as threeSteps, so simple-1 to simple-3 exist in both turns. Show the two
 * as separate turns and do not merge their activities.
 */
export const simpleMix = record(
  'simple',
  'Check the repo status, run tests, and notify the team on Slack.',
  MIX_ANSWER,
  [
    readButton,
    tool('Edit', { file_path: '/src/auth/index.ts', old_string: 'retries = 1', new_string: 'retries = 3' }),
    gitStatus,
    shell('npm', 'Running the test suite', 'npm test'),
    greetTeam,
    stripe('List Customers', 'Fetching customer list', { path: '/v1/customers', method: 'GET' }),
  ],
);
