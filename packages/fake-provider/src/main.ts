/*
 * Starts the fake provider from the command line, with the rules of an optional module. Only the
 * URL goes to the standard output, so a script can read it from there, while the log goes to the
 * standard error.
 */
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startFakeProvider } from './provider.ts';
import { isFields } from './request-body.ts';
import type { Rule } from './rules.ts';

// Arguments: [port] [rules file]. The file is an ES module whose default export is a list of rules.
const [port = '4010', rulesFile] = process.argv.slice(2);
const rules = rulesFile ? await loadRules(resolve(rulesFile)) : [];
try {
  const provider = await startFakeProvider({ port: Number(port), rules, log: console.error });
  console.log(provider.url);
} catch (error) {
  // Only a taken port is explained to the user. Other errors keep their stack.
  if (!(error instanceof Error && 'code' in error && error.code === 'EADDRINUSE')) throw error;
  console.error(`Port ${port} is taken. Give another one: npm run fake-provider -- ${Number(port) + 1}`);
  process.exitCode = 1;
}

async function loadRules(file: string): Promise<Rule[]> {
  // `import` needs a URL here, because it would take the drive letter of a Windows path for a
  // scheme.
  const { default: list }: { default?: unknown } = await import(pathToFileURL(file).href);
  if (!Array.isArray(list) || !list.every(isRule)) throw new Error(`${file}: the default export is no list of rules`);
  return list;
}

function isRule(value: unknown): value is Rule {
  return isFields(value) && 'when' in value && 'reply' in value;
}
