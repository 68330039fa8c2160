// The instructions for each kind of edit. The agent receives them before the user's own words.

const DOCS = '~/.zorva-agent/docs';

/**
 * Single spaces join the arguments, so each must bring its own punctuation. An argument may hold
 * several sentences, as LABEL_TREE does, or end with a comma where one sentence runs over several
 * strings, as the list of fields in `edit-views` does.
 */
const join = (...sentences: string[]) => sentences.join(' ');
/**
 * Puts the request to confirm after everything else. The entries built with `edit` are those whose
 * row in EDIT_CONFIGS names a model, so they run in the popover. The `add-source` entries and
 * `add-skill` use plain `join` and run in a session of their own, where the agent is told to ask
 * questions first.
 */
const edit = (...sentences: string[]) => join(...sentences, 'Confirm clearly when done.');
/**
 * Returns a sentence for the agent and validates nothing itself. For "statuses" it gives: After
 * editing, call config_validate with target "statuses". The full stop is included, so a target
 * that needs more details has to have its own sentence.
 */
const validate = (target: string) => `After editing, call config_validate with target "${target}".`;

/**
 * Shared by the workspace's and the default permissions. The entries for a source name their keys
 * themselves, because there the key depends on the kind of source.
 */
const PERMISSION_KEYS =
  'The file may hold allowedBashPatterns, allowedMcpPatterns, allowedApiEndpoints, blockedTools and allowedWritePaths.';
/**
 * Both entries that edit an existing SKILL.md use this. The slug is not filled in, because these
 * texts are fixed when the module loads; what the agent gets from the prompt is the path of the
 * file.
 */
const VALIDATE_SKILL = "After editing, call skill_validate with the skill's slug.";
/**
 * Names the same target as `validate('permissions')`, but asks for the slug as well, since the
 * rules meant here belong to a single source and not to the workspace.
 */
const VALIDATE_SOURCE_RULES = 'After editing, call config_validate with target "permissions" and the source\'s slug.';
/**
 * Ends the four entries that add a source, after the questions they tell the agent to ask. The
 * order of the steps matters: source_test takes the slug of the source, so the folder and its
 * config.json have to exist first.
 */
const CREATE_SOURCE = join(
  "Create the source's folder with its config.json in the workspace's sources folder.",
  `Follow the patterns in ${DOCS}/sources.md.`,
  'After creating it, call source_test with its slug.',
);
/**
 * A fragment without a capital or a full stop, because it continues "A color is" in LABEL_TREE and
 * in `edit-views`. A change here reaches labels and views alike.
 */
const COLOR = 'a color of the theme such as "accent", or an object with "light" and "dark" for the two appearances';
/**
 * Shared by `edit-labels` and `add-label`. Ids must differ across the whole tree and not just
 * among siblings: a child "bug" under one label rules out another "bug" under a different one.
 */
const LABEL_TREE = join(
  'labels/config.json holds the labels as a tree.',
  'Each label has an id (a slug that is unique in the whole tree), a name, and optionally a color and children.',
  `A color is ${COLOR}.`,
  'Labels have no icons: they show as colored circles.',
);
/**
 * The three entries that edit labels/config.json give this pointer last, just before the request
 * to confirm.
 */
const LABEL_DOCS = `The full format is in ${DOCS}/labels.md.`;

/**
 * The texts are built once, when the module loads, so the constants they use must be declared
 * above. `getEditConfig` puts the text for its key into `context.context`, and `buildEditPrompt`
 * wraps it in the block that the badge covers. The object has no type annotation: with
 * `Record<string, string>`, EditContextKey would widen to string, and the compiler could no longer
 * check the keys.
 */
export const EDIT_INSTRUCTIONS = {
  'workspace-permissions': edit(
    "The user is on the settings screen and pressed the edit button of the workspace's permission settings.",
    'Unless they say otherwise, they want the change made right away.',
    'These are the rules of Explore mode.',
    PERMISSION_KEYS,
    validate('permissions'),
  ),
  'default-permissions': edit(
    "The user is editing the application's default permissions, permissions/default.json in the configuration folder.",
    'These rules of Explore mode apply to all workspaces.',
    PERMISSION_KEYS,
    'A pattern is a string, or an object with "pattern" and "comment".',
    'Take care: every workspace is affected.',
    validate('permissions'),
  ),
  'skill-instructions': edit(
    'The user is editing the instructions in SKILL.md.',
    'IMPORTANT: keep the YAML front matter at the top, between its --- markers.',
    'Edit the Markdown after it.',
    'The instructions guide the AI when it uses the skill.',
    VALIDATE_SKILL,
  ),
  'skill-metadata': edit(
    'The user is editing the metadata in the YAML front matter of SKILL.md.',
    'Its fields are name and description (required), and the lists globs and alwaysAllow (optional).',
    'Leave what follows the front matter unchanged unless asked.',
    VALIDATE_SKILL,
  ),
  'source-guide': edit(
    "The user is editing the source's documentation, guide.md.",
    'It tells the AI how to use the source: rate limits, API patterns, best practices.',
    'Keep it clear and actionable.',
  ),
  'source-config': edit(
    "The user is editing the source's configuration, config.json.",
    'Take care with the JSON syntax.',
    'Its fields include type, slug, name, tagline, icon and the settings of its transport (mcp, api or local).',
    'Do not change the slug unless explicitly asked.',
    "After editing, call source_test with the source's slug.",
  ),
  'source-permissions': edit(
    "The user is editing the source's own permissions, permissions.json.",
    'Its rules apply to this source alone, so write patterns without prefixes.',
    'MCP sources use allowedMcpPatterns (such as "create_draft$"), API sources use allowedApiEndpoints.',
    VALIDATE_SOURCE_RULES,
  ),
  'source-tool-permissions': edit(
    'The user is looking at the tools of an MCP source and wants to change which are allowed.',
    'Edit permissions.json to decide which tools run in Explore mode.',
    'allowedMcpPatterns allows tools, by regular expressions with the words of their names: ["create_draft$"], say.',
    'Tools that are known to only read need no pattern.',
    'blockedTools blocks tools by their full names, mcp__<slug>__<tool>.',
    'The patterns apply to this source alone.',
    VALIDATE_SOURCE_RULES,
  ),
  'preferences-notes': edit(
    'The user is editing the notes of preferences.json in the configuration folder.',
    'The file is JSON.',
    'Change only the "notes" field unless asked otherwise.',
    'The notes are free text that tells the AI about the user.',
    validate('preferences'),
  ),
  'add-source': join(
    'The user wants to add a source to the workspace.',
    'Sources are MCP servers (over HTTP, SSE or stdio), REST APIs or local folders.',
    'Ask where something is unclear: which service, MCP or API, which authentication.',
    CREATE_SOURCE,
  ),
  'add-source-api': join(
    'The user is viewing API sources and wants to add a REST API.',
    'Make a source of type "api" unless they say otherwise.',
    'An API source reaches REST endpoints with bearer, header, basic or query authentication.',
    "Ask for the endpoint's URL and the kind of authentication.",
    CREATE_SOURCE,
  ),
  'add-source-mcp': join(
    'The user is viewing MCP sources and wants to add an MCP server.',
    'Make a source of type "mcp" unless they say otherwise.',
    'A remote server is reached over HTTP or SSE, a local one over stdio as a child process.',
    'Ask which service it is, and whether it has a remote URL or a local command.',
    CREATE_SOURCE,
  ),
  'add-source-local': join(
    'The user wants to add a local folder as a source.',
    'A local folder is a bookmark: type "local", with a "path" inside "local".',
    'It works with the existing Read, Write, Glob and Grep tools and needs no MCP server.',
    "Ask for the folder's path if it is unclear.",
    CREATE_SOURCE,
  ),
  'add-skill': join(
    'The user wants to add a skill to the workspace.',
    'A skill is a SKILL.md with YAML front matter (name, description) and specialized instructions in Markdown.',
    'Ask what the skill should do and when it should trigger.',
    "Create the skill's folder with its SKILL.md in the workspace's skills folder.",
    `Follow ${DOCS}/skills.md.`,
    'After creating it, call skill_validate with its slug.',
  ),
  'edit-statuses': edit(
    'The user wants to customize the session statuses, the states of their workflow.',
    'statuses/config.json stores each with id, label, icon, category ("open" or "closed"), order, isFixed and isDefault.',
    'The fixed statuses ("todo", "done", "cancelled") can be reordered or relabeled, but not deleted.',
    'An icon is an emoji or a web address in "icon", or a file in statuses/icons/ that is named after the id.',
    'An "open" status means that work is left, a "closed" one that the session is finished.',
    validate('statuses'),
  ),
  'edit-labels': edit(
    'The user wants to customize the session labels.',
    LABEL_TREE,
    'Children form the tree, and the place in a list is the order of display.',
    LABEL_DOCS,
  ),
  'edit-auto-rules': edit(
    'The user wants to edit the auto-apply rules, regular expressions that put labels on sessions.',
    'They are the autoRules list of each label in labels/config.json.',
    'A rule has a pattern (with capture groups), flags (default "gi"), a valueTemplate (with $1, $2) and a description.',
    'Several rules on one label are several ways to trigger it.',
    'The "g" flag is always enforced.',
    'Avoid patterns with catastrophic backtracking, such as (a+)+.',
    LABEL_DOCS,
  ),
  'add-label': edit('The user wants to create a label from the # menu.', LABEL_TREE, LABEL_DOCS),
  'edit-views': edit(
    'The user wants to edit views, filters over sessions that are defined by expressions.',
    'views.json in the workspace\'s root holds them in a "views" list.',
    'Each view has an id (a unique slug), a name, an expression, and optionally a description and a color.',
    'An expression sees name, preview, sessionStatus (deprecated alias: todoState), permissionMode, model,',
    'lastMessageRole, lastUsedAt, createdAt, messageCount, labelCount, isFlagged, hasUnread, isProcessing,',
    'hasPendingPlan, the fields of tokenUsage, and labels.',
    'It may call daysSince(time), hoursSince(time), contains(list or text, value), length(list or text),',
    'startsWith(text, start) and lower(text).',
    'Its operators are ==, !=, <, <=, >, >=, and, or, not, +, -, *, / and %, with parentheses.',
    'Texts stand in double quotes, as in: sessionStatus == "todo" and not contains(labels, "bug").',
    `A color is ${COLOR}.`,
    validate('all'),
  ),
  'edit-tool-icons': edit(
    'The user wants to edit which icon a command-line tool shows.',
    'The file is tool-icons.json in the tool-icons folder of the configuration folder, with the images beside it.',
    'It holds "version": 1 and a "tools" list.',
    'Each tool has an id (a unique slug), a displayName, an icon (a file name such as "git.ico") and its commands.',
    'Icons may be PNG, ICO, SVG or JPG files, and show at 20 by 20 pixels.',
    `The full format is in ${DOCS}/tool-icons.md.`,
    validate('tool-icons'),
  ),
};

/**
 * Follows the keys of the object, so a new entry extends the union by itself. EDIT_CONFIGS is a
 * Record over this type and does not compile until it has a row for the new key. A key that is
 * renamed or removed here has to change there too.
 */
export type EditContextKey = keyof typeof EDIT_INSTRUCTIONS;
