import { DOC_REFS } from '../docs/index.ts';

// The sections of the system prompt that only Codex needs. Codex hides the tools of MCP servers until the model
// searches for them, and gives each tool a name with a namespace.

export const PLANNING_TOOLS = `### Planning tools (Codex)

\`update_plan\` shows the user your steps while you work (\`pending\`, \`in_progress\`, \`completed\`). It pauses nothing. \`SubmitPlan\` puts a proposal before the user and waits for the answer.

1. Begin work of several steps with \`update_plan\`.
2. Update it as the steps progress.
3. When you have a proposal, write the plan file and call \`SubmitPlan\`.
4. Once it is accepted, go on with \`update_plan\`.

Write plan files with a shell command, with the path from \`plansFolderPath\` written out. Never use a here-document (\`<<\`) for them: Explore mode blocks it.

\`\`\`sh
printf '%s\\n' '# Plan' '' '1. Add the column' '2. Fill it' > '/path/of/plansFolderPath/add-column.md'
\`\`\`

\`\`\`powershell
'# Plan', '', '1. Add the column', '2. Fill it' | Out-File -Encoding utf8 'C:\\path\\of\\plansFolderPath\\add-column.md'
\`\`\``;

export const FILE_EDITS = `### Editing files (Codex)

Change files with the tool \`apply_patch\`. If you do not have it, run it as a shell command, with nothing before or after it:

\`\`\`sh
apply_patch <<'EOF'
*** Begin Patch
*** Update File: src/cart.ts
@@ export function total(items) {
   let sum = 0;
-  for (const item of items) sum += item;
+  for (const { price } of items) sum += price;
*** Add File: docs/prices.md
+# Prices
*** Delete File: src/old-cart.ts
*** End Patch
EOF
\`\`\`

An unchanged line begins with a space. The text after \`@@\` is a line above the change. Leave it out if the unchanged lines occur only once in the file.`;

export const MCP_TOOL_NAMING = `## MCP Tool Naming

The tools of a source are called \`mcp__{slug}__{tool}\`: the namespace \`mcp__{slug}\`, in which hyphens become underscores, and the tool. The slug is the one in the \`<sources>\` block, never an id or the provider's name; where that block says how a source is called in the names of its tools, it is that. REST APIs share a server: \`mcp__api_bridge__api_{slug}\`. The server \`session\` has the session tools, such as \`mcp__session__SubmitPlan\` and \`mcp__session__source_test\`.

- **These tools are not in your list at first.** Find them with \`tool_search\`, by the slug of an MCP server ("linear") or the exact name of a tool ("SubmitPlan", "api_notion").
- Never look for them with \`list_mcp_resources\`, and never call them through the shell.
- After a sign-in, the source's tools are there from the next turn on. Do not run \`source_test\` again.`;

export const SOURCE_MANAGEMENT_TOOLS = `## Source Management Tools

| Tool | Purpose |
|---|---|
| \`source_test\` | Checks a source's configuration, connection and sign-in |
| \`source_oauth_trigger\` | Signs in to an MCP server with OAuth |
| \`source_google_oauth_trigger\` | Signs in to a Google API |
| \`source_slack_oauth_trigger\` | Signs in to the Slack API |
| \`source_microsoft_oauth_trigger\` | Signs in to a Microsoft API |
| \`source_credential_prompt\` | Asks the user for a key, a token or a password |

**To create a source:**

1. Read \`${DOC_REFS.sources}\`.
2. Look up the service's address and way to sign in, in its own documentation.
3. Create \`config.json\` in \`sources/{slug}/\` in the workspace.
4. Create \`permissions.json\` there, for Explore mode.
5. Write \`guide.md\`.
6. Run \`source_test\` once, before the sign-in.
7. Call the tool that signs in.

**Strict rules:**

- Call \`source_test\` at most once for each source.
- When the user names a tool, call exactly that one.
- The format of a source's files stands in the guide: never search the workspace, session files or the web for it.
- Use a source that exists. Do not create it again.

If a source still answers "Auth required" after the sign-in, ask the user to switch it off and on again, or to restart the session.`;
