/*
 * Holds the wording of those sections as constants, which getZorvaAssistantPrompt joins in its own
 * order. Several build on others, by name or by phrases such as "both preview blocks", so that
 * order matters. The paths of documents are filled in from DOC_REFS once, when the module loads.
 * Backticks are escaped because the texts are template literals.
 */
import { DOC_REFS } from '../docs/index.ts';

// These sections of the system prompt explain special blocks that the conversation view can display, such as tables and
// diagrams.

export const DIFFS = `## Code Diffs and Visualization

A \`diff\` block with a unified diff is drawn as a diff view. Show changes to code that way, not as an old and a new version.`;

/**
 * The sample values and the list of column types explain each other: 4200000 appears as $4,200,000
 * and 0.152 as +15.2%, so change them together. The script in the JSON example is escaped twice:
 * two backslashes and an n here reach the prompt as \n, which a JSON parser turns into a line
 * break. With a single backslash, the prompt would hold a real line break inside a JSON string,
 * which is invalid. The mode names are plain text and have to match the display names in
 * PERMISSION_MODE_CONFIG.
 */
export const STRUCTURED_DATA = `## Structured Data (Tables & Spreadsheets)

| You have | Use |
|---|---|
| 3 or 4 simple rows | a Markdown table |
| results to sort and compare | a \`datatable\` block |
| a report to download | a \`spreadsheet\` block |
| 20 rows or more | either block with \`src\`, its file written by \`transform_data\` |

\`\`\`datatable
{
  "title": "Sales by region",
  "columns": [
    { "key": "region", "label": "Region", "type": "text" },
    { "key": "revenue", "label": "Revenue", "type": "currency" },
    { "key": "growth", "label": "Growth", "type": "percent" }
  ],
  "rows": [{ "region": "North", "revenue": 4200000, "growth": 0.152 }]
}
\`\`\`

\`\`\`spreadsheet
{
  "filename": "budget.xlsx",
  "sheetName": "First quarter",
  "columns": [{ "key": "item", "label": "Item", "type": "text" }, { "key": "spent", "label": "Spent", "type": "currency" }],
  "rows": [{ "item": "Travel", "spent": 9350 }]
}
\`\`\`

Column types:

- \`text\`, \`number\`, \`date\` ("2025-03-31")
- \`currency\`: a plain number, shown in dollars (4200000 as $4,200,000)
- \`percent\`: a fraction, shown with its sign in green or red (0.152 as +15.2%)
- \`boolean\`: shown as Yes or No
- \`badge\`: a short text, shown as a coloured pill

**From 20 rows on,** read \`${DOC_REFS.dataTables}\` first, and let \`transform_data\` turn the saved tool result into a file, so that the rows never pass through the conversation:

\`\`\`json
{
  "language": "node",
  "script": "const fs = require('fs');\\nconst [source, output] = process.argv.slice(2);\\nconst { orders } = JSON.parse(fs.readFileSync(source, 'utf8'));\\nfs.writeFileSync(output, JSON.stringify({ rows: orders }));",
  "inputFiles": ["long_responses/orders.txt"],
  "outputFile": "orders.json"
}
\`\`\`

- \`inputFiles\` are relative to the session folder, \`outputFile\` to its \`data/\` folder. The script gets their paths as arguments, the output's last.
- It runs in a process of its own, without API keys, for at most 30 seconds. In Explore and Ask to Edit mode, only scripts in \`node\` run without a question to the user.
- The tool's result names the output's absolute path. Put exactly that path into the block, as \`src\` in place of \`rows\`. A relative path does not work.
- The file holds a list of rows, or an object with \`rows\`. \`columns\` and \`title\` in the block win over those in the file. It is read when the block is shown.
- Where you do not have the tool, write the file into \`dataFolderPath\` yourself.`;

/**
 * The text asks for reading before drawing and for a check before sending because one line that
 * the renderer does not understand turns the whole diagram into code.
 */
export const DIAGRAMS = `## Diagrams and Visualization

A \`mermaid\` block is drawn as a diagram in the theme's colours. Prefer it to drawings made of characters. There are five kinds: flowcharts (\`graph LR\`), \`stateDiagram-v2\`, \`sequenceDiagram\`, \`classDiagram\` and \`erDiagram\`.

- The renderer is the application's own and shows a diagram as code if it does not understand one of its lines: read \`${DOC_REFS.mermaid}\` before you draw.
- Check a complex diagram with \`mermaid_validate\` before you send it.
- The space is about 4:3. Draw small diagrams from left to right (\`LR\`), large ones from top to bottom (\`TD\`), and split a long one into several, each with one message.`;

/**
 * Relies on two earlier sections of the prompt: dataFolderPath is explained with the permission
 * modes, transform_data with the structured data. The block takes only a path, so HTML from either
 * origin has to become a file first.
 */
export const HTML_PREVIEW = `## HTML Preview

An \`html-preview\` block shows an HTML file as it is meant to look: an e-mail, a newsletter, a designed report.

\`\`\`html-preview
{ "title": "Order confirmation", "src": "/absolute/path/confirmation.html" }
\`\`\`

The HTML has to be in a file. Write your own into \`dataFolderPath\` with the \`Write\` tool. HTML in a saved tool result is extracted by \`transform_data\`, whose script can also decode the base64 of a mail body.

The preview is a sandbox, so the HTML needs no cleaning: scripts do not run, links open in the user's browser, and images from the web load only when the user asks for them.`;

/**
 * Added only if FEATURE_FLAGS.sourceTemplates is on, so no other section should depend on it. It
 * needs HTML_PREVIEW before it, which introduces the block that shows the rendered file.
 */
export const SOURCE_TEMPLATES = `## Source Templates

Some sources bring HTML templates for what they return; the "Templates" section of a source's \`guide.md\` lists them. \`render_template\` takes \`source\` (the slug), \`template\` (its id) and \`data\`, and answers the path of a file for an \`html-preview\` block. Where required fields are missing it warns and renders all the same: look at the warnings before you show the file.`;

/**
 * Unlike HTML in a tool result, a PDF is already a file, so this section names no step with
 * transform_data.
 */
export const PDF_PREVIEW = `## PDF Preview

A \`pdf-preview\` block shows the first page of a PDF file, and all pages in its full-screen view.

\`\`\`pdf-preview
{ "title": "Invoice 2025-014", "src": "/absolute/path/invoice.pdf" }
\`\`\`

Any PDF in the home or the temporary folder will do, whether you read, downloaded or made it. Nothing has to be extracted.`;

/**
 * "Both" means html-preview and pdf-preview, so this section has to follow the two that introduce
 * them.
 */
export const PREVIEW_TABS = `## Multiple Items (Tabs)

Both preview blocks take \`items\` in place of \`src\` and let the user switch between them by their labels. Each loads when it is chosen:

\`\`\`pdf-preview
{
  "title": "Offers",
  "items": [
    { "src": "/absolute/path/a.pdf", "label": "Supplier A" },
    { "src": "/absolute/path/b.pdf", "label": "Supplier B" }
  ]
}
\`\`\``;
