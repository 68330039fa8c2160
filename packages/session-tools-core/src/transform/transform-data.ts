/*
 * Lets the model run a script of its own over files of the session, and answers with the path of
 * the file that the script wrote. The paths are checked before anything is created; then the
 * output's folder is made, the output's version is noted and the script runs. Success needs both
 * exit status 0 and a version that differs from the noted one. Refused paths and failed scripts
 * are answered with a text that says why.
 */
import { existsSync, lstatSync, mkdirSync } from 'node:fs';
import { dirname, resolve, sep } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { defineTool, successResponse, type ToolAnswer } from '@zorva-agent/shared/mcp';
import { getSessionDataPath, getSessionPath } from '@zorva-agent/shared/sessions';
import { createLogger, cutText, ensureFolder } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { failure, type SessionToolContext } from '../context.ts';
import { SCRIPT_MODULES } from './confined-node.ts';
import { runScript, type ScriptEnd } from './run-script.ts';

const log = createLogger('session-tools');

export const transformData = defineTool({
  name: 'transform_data',
  displayName: 'Transform Data',
  description: `Transform data files using a script and write structured output for datatable/spreadsheet blocks, or extract HTML content for html-preview blocks.

Use it for 20 rows or more, and for HTML that has to be extracted or decoded. Then output a block whose "src" is the absolute path in the answer: datatable or spreadsheet for data/output.json, html-preview for data/output.html, pdf-preview for data/output.pdf.

**The script** gets the input paths as arguments, and the output path as the last one: \`sys.argv[1:]\` in python3, \`process.argv.slice(2)\` in node and bun. It writes the output itself: for a table valid JSON of the form {"title": "...", "columns": [...], "rows": [...]}, for html-preview any valid HTML.

**Prefer node**, which runs without a question to the user. Such a script reads only the session's folder and writes only its output file. It has \`require\` for ${SCRIPT_MODULES.join(', ')}; \`Buffer\`, \`console\` and top-level \`await\`; and of \`process\` only argv, exit, stdout and stderr. It has no \`import\`, \`eval\`, packages, network or child processes.

**Security:** the script runs in a process of its own, without API keys or credentials, for at most 30 seconds.`,
  input: z.object({
    language: z.enum(['python3', 'node', 'bun']).describe('Script runtime to use'),
    script: z
      .string()
      .describe('The source. It gets the input file paths as command-line arguments; the last one is the output path.'),
    inputFiles: z
      .array(z.string())
      .describe('Input file paths relative to session dir (e.g., "long_responses/stripe_txns.txt")'),
    outputFile: z.string().describe('Output file name relative to session data/ dir (e.g., "transactions.json")'),
  }),
  async run({ workspacePath, sessionId }: SessionToolContext, { language, script, inputFiles, outputFile }, signal) {
    const sessionFolder = resolve(getSessionPath(workspacePath, sessionId));
    const dataFolder = resolve(getSessionDataPath(workspacePath, sessionId));
    // An absolute name replaces the data folder here, and ".." parts are resolved. The check
    // therefore looks at the result and not at the given name.
    const outputPath = resolve(dataFolder, outputFile);
    const outputFault = findOutputFault(outputPath, dataFolder);
    if (outputFault) return failure(`Error: outputFile ${outputFault}. Got: ${outputFile}`);
    const inputPaths: string[] = [];
    // The first unsuitable input ends the call. The paths keep the order of the request, and an
    // empty list passes.
    for (const file of inputFiles) {
      const path = resolve(sessionFolder, file);
      if (!isBelow(path, sessionFolder)) {
        return failure(`Error: inputFile must be within the session directory. Got: ${file}`);
      }
      if (!existsSync(path)) return failure(`Error: input file not found: ${file}`);
      inputPaths.push(path);
    }

    ensureFolder(dataFolder);
    // Creates the folder here, because a confined script cannot create it.
    mkdirSync(dirname(outputPath), { recursive: true });
    // Null if there is no earlier file; then any regular file found after the run counts as new.
    const earlier = versionOf(outputPath);
    let end: ScriptEnd;
    // An exception means that the script could not be run, for example because the runtime is not
    // installed. A script that ran and failed comes back as an `end` with its status.
    try {
      const places = { sessionId, sessionFolder, dataFolder, inputPaths, outputPath };
      end = await runScript({ language, source: script, ...places }, signal);
    } catch (error) {
      return failure(`Error running script: ${reasonOf(error)}`);
    }
    // This includes the status null, which a killed script has.
    if (end.status !== 0) return scriptFailure(end);

    const stdout = cutText(end.stdout, 500);
    const version = versionOf(outputPath);
    // versionOf also returns null for something that is not a regular file, so a folder at this
    // path is no output.
    if (!version || version === earlier) {
      return failure(`Script completed but output file was not created: ${outputFile}\n\nStdout: ${stdout}`);
    }
    log.debug(`transform_data succeeded: ${outputPath}`);
    return successResponse(
      [
        `Output written to: ${outputPath}`,
        'Use this absolute path as the "src" value in your datatable, spreadsheet, html-preview, or pdf-preview block.',
        ...(stdout.trim() ? ['Stdout:', stdout] : []),
      ].join('\n'),
    );
  },
});

/**
 * Returns the reason why a script must not write to this path, or null. Node will allow the script to write to the
 * path, and this permission must cover only one file in the data folder.
 */
function findOutputFault(outputPath: string, dataFolder: string): string | null {
  // The data folder itself is refused too, because nothing follows its separator. The loop below
  // relies on this check: only from a path below the folder is it sure to reach the folder's
  // parent and end.
  if (!isBelow(outputPath, dataFolder)) return 'must be within the session data directory';
  // Node treats a "*" in a permitted path as a wildcard.
  if (outputPath.includes('*')) return 'must not contain "*"';
  // Goes up to the data folder and includes it. For data/a/b.json it looks at b.json, a and data.
  // Parts that do not exist yet are accepted.
  for (let path = outputPath; path !== dirname(dataFolder); path = dirname(path)) {
    const entry = lstatSync(path, { throwIfNoEntry: false });
    // lstat describes a link itself and not its target. A file with a link count above 1 has
    // another name somewhere, and writing would change the content under that name too. Folders
    // are exempt, since their count is often above 1.
    if (entry?.isSymbolicLink() || (entry?.isFile() && entry.nlink > 1)) return 'must not be a link, or lie behind one';
    if (entry && path === outputPath && !entry.isFile()) return 'must be a regular file';
  }
  return null;
}

/**
 * The separator matters: without it, /w/s2/in.txt would count as lying below /w/s.
 */
function isBelow(path: string, folder: string): boolean {
  return path.startsWith(folder + sep);
}

/** Changes whenever the file is written, even with the same content. Null if there is no file. */
function versionOf(path: string): string | null {
  // The times in nanoseconds exist only in the bigint form. They reveal a rewrite that keeps the
  // size, and the inode number reveals a file that was moved into place.
  const file = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return file?.isFile() ? `${file.ino} ${file.size} ${file.mtimeNs} ${file.ctimeNs}` : null;
}

function scriptFailure({ status, stdout, stderr }: ScriptEnd): ToolAnswer {
  // An error message on stderr says more than normal output, so stdout is used only when stderr is
  // empty.
  const output = stderr || stdout || 'Script exited with non-zero code';
  log.debug(`transform_data failed (exit code ${status}): ${cutText(output, 200)}`);
  return failure(`Script failed (exit code ${status}):\n${cutText(output, 2000)}`);
}
