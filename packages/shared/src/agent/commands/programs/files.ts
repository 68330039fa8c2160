import type { Word } from '../words.ts';
import { readingAwk } from './awk-script.ts';
import { all, atMost, hidesNoSwitch, never, only, operandsOf, type Rule } from './rules.ts';
import { isReadingSedScript } from './sed-script.ts';

const paging = all(
  only('-N -R -r -S -F -X -E -e -i -I -n -m -M -s -q -p= --LINE-NUMBERS --RAW-CONTROL-CHARS --no-init --quit-at-eof'),
  noPlusCommand,
);

const findsOnly = never('-delete -rm -exec -execdir -ok -okdir -fls -fprint -fprint0 -fprintf');

/** Programs that search, print and convert files. */
export const fileRules: Record<string, Rule> = {
  // Patterns like `*.ts` are allowed here, although they could match a file named `--output=a.ts`. `find` has no switch
  // with its value in the same word, so this name would not be a switch.
  find: (args) => {
    const objection = findsOnly(args.filter(({ text }) => !/^[*?][\w*?.-]*\.\w+$/.test(text)));
    return objection?.includes('-exec')
      ? `${objection}, and give the names to \`| xargs grep\` or another reader`
      : objection;
  },
  fd: never('-x -X --exec --exec-batch', '-t -e -E -d -c -j -S'),
  rg: never('--pre --hostname-bin'),
  ag: never('--pager'),
  ack: never('--pager --ackrc --output --files-from -x'),
  fzf: only(
    '-f= --filter -q= --query -e --exact -i -x --extended --literal --no-sort --tac -n= --nth -d= --delimiter --ansi ' +
      '--tiebreak --algo --read0 --print0',
  ),
  tree: never('-o -R'),
  file: never('-C --compile', '-m -F -P -e'),
  less: paging,
  more: paging, // on macOS, `more` is `less`
  bat: never('--pager --generate-config-file --build --clear -b -c'),
  man: all(
    only('-f -k -K -w -W -a -i -I -s= -S= -L= --sections --whatis --apropos --where --path --all --regex --wildcard'),
    namesNoFile,
  ),

  awk: readingAwk,
  sed: readingSed,
  pdftotext: readingPdf,
  pdfimages: listingImages,
  sort: never('-o --output --compress-program --files0-from', '-k -t -S -T'),
  uniq: atMost(1, 'The second file is written to. Name one file', '-f -s -w'),
  yq: all(
    never(
      '-i --inplace --in-place -s --split-exp --split-exp-file --from-file --security-enable-system-operator',
      '-o -p -I',
    ),
    loadsNoFile,
  ),
  xq: never('-i --in-place --inplace'),
  // Refuses all other switches. With some of them, `xmllint` prints text from any file that the XML file names.
  xmllint: only(
    '--format --pretty --noout --xpath --html --encode --noenc --recover --noblanks --nocdata --nsclean --dropdtd ' +
      '--nonet --nowarning --quiet --huge --debug --version',
  ),
  // With `-f eval` or `+f eval`, `json_pp` runs its input as Perl code.
  json_pp: (args) => (args.length > 0 ? 'Give it the JSON as input, and nothing else' : undefined),
};

/** Refuses `+text`, which is a command to the pager. For example, `less +!rm` runs `rm`. */
function noPlusCommand(args: readonly Word[]): string | undefined {
  const command = args.find((arg) => /^\+\D/.test(arg.text));
  return command && `\`${command.text}\` is an order to the pager. Leave it out`;
}

/**
 * Allows only the names of installed manual pages, such as `ls`. Any other page may come from a stranger, and a page
 * can name programs that `man` runs to prepare it.
 */
function namesNoFile(args: readonly Word[]): string | undefined {
  const file = args.find(({ text, isExact }) => !isExact || text.includes('/'));
  return file && `\`${file.text}\` may be a file that runs a program. Name an installed page, or use cat`;
}

/**
 * Refuses the functions `load` and `eval` of `yq`, because they can read a file whose path is in the data and not in
 * the command. The subcommands `eval` and `eval-all` are harmless.
 */
function loadsNoFile(args: readonly Word[]): string | undefined {
  return args.some(({ text }) => /\bload|\beval\b(?!(?:-all)?$)/.test(text))
    ? '`load` and `eval` can read any file. Name the files behind the expression'
    : undefined;
}

/** Allows `pdftotext FILE -`, which prints the text. Without the `-`, it writes a file beside the document. */
export function readingPdf(args: readonly Word[]): string | undefined {
  const [file, output] = args.slice(-2);
  // The word before the `-` must be no switch, because some switches would take the `-` as their value.
  const isPrinting = output?.isExact && output.text === '-' && file && !file.text.startsWith('-');
  return isPrinting ? hidesNoSwitch(args) : 'It would write a file. Write `pdftotext FILE -` to print the text';
}

export function listingImages([list, file, ...others]: readonly Word[]): string | undefined {
  const isList = list?.isExact && list.text === '-list' && file?.isSingle && others.length === 0;
  return isList ? undefined : 'It would write files. Write `pdfimages -list FILE`';
}

const SED_SWITCH = /^(?:-[nErsuz]*e?|--(?:|quiet|silent|regexp-extended|null-data))$/;

export function readingSed(args: readonly Word[]): string | undefined {
  const unclear = hidesNoSwitch(args);
  if (unclear) return unclear;
  const other = args.find(({ text }) => /^-./s.test(text) && !SED_SWITCH.test(text));
  if (other) return `\`${other.text}\` can make it write or run something. Use -n, -E and -e`;

  const scripts = args.filter((_, index) => /^-\w*e$/.test(args[index - 1]?.text ?? ''));
  // Some systems accept switches only before the first other word. There, the script of `sed a -e b` is `a` and not
  // `b`, so both are checked.
  const [first] = operandsOf(args);
  if (first && !scripts.some((script) => args.indexOf(script) <= args.indexOf(first))) scripts.push(first);
  const writing = scripts.find((script) => !script.isExact || !isReadingSedScript(script.text));
  return (
    writing && `The script \`${writing.text}\` may write files or run commands. Use p, d, q, = and s/// with p or g`
  );
}
