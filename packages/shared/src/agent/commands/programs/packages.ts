import type { Word } from '../words.ts';
import { all, never, only, subcommands, type Rule } from './rules.ts';

// These programs have very many switches, and some of them run programs or write files. So the rules list the switches
// that are allowed, not those that are refused.

const npmSwitches = only(
  '--json --long -l --parseable -p --global -g --all -a --depth --omit --include --prod --production --dev --registry ' +
    '--workspace -w= --workspaces -ws --include-workspace-root --link --package-lock-only --audit-level --searchlimit ' +
    '--location -L= --silent -s --quiet -q --loglevel --color --no-color --unicode',
);
const pipSwitches = only(
  '--outdated -o --uptodate -u --editable -e --local -l --user --path --pre --format --not-required --files -f --all ' +
    '--exclude-editable --include-editable --exclude --verbose -v --quiet -q --no-color --disable-pip-version-check',
);

const pip = subcommands({
  'list show check': pipSwitches,
  // `--path` can name a folder with packages from a stranger. For some packages, pip runs Mercurial in a folder that
  // the package names, and Mercurial can run programs from the configuration there.
  freeze: all(pipSwitches, never('--path')),
});

/** Package managers. Only the subcommands that read are listed. */
export const packageRules: Record<string, Rule> = {
  npm: subcommands({
    'ls list outdated search explain why config': npmSwitches,
    'view info show': all(npmSwitches, asksRegistry),
    // `npm audit signatures` is refused, because it requests each package in the version that the project claims to
    // have installed. If that version is the address of a repository, npm runs the scripts that build the package.
    audit: all(npmSwitches, never('fix signatures')),
  }),
  yarn: subcommands({
    'list info why outdated audit': only(
      '--json --depth --pattern --level --groups --production --silent -s --all -A --recursive -R --name-only -N ' +
        '--fields -f= --dependents --virtuals --manifest --environment --severity --exclude --ignore --no-color',
    ),
  }),
  pnpm: subcommands({
    'list ls why outdated audit': only(
      '--json --long --parseable --global -g --depth --prod --production -P --dev -D --no-optional --recursive -r ' +
        '--filter -F= --audit-level --compatible --format --only-projects --silent -s --no-color',
    ),
  }),
  bun: subcommands({ pm: subcommands({ ls: only('--all -a') }) }),
  pip,
  pip3: pip,
  cargo: subcommands({
    'tree metadata': all(
      only(
        '--package -p= --invert -i= --edges -e= --duplicates -d --depth --prefix --charset --format -f= --features -F= ' +
          '--all-features --no-default-features --workspace --exclude --target --filter-platform --manifest-path ' +
          '--format-version --no-deps --locked --frozen --offline --quiet -q --verbose -v --color',
      ),
      keepsLockFile,
    ),
    'pkgid verify-project': only('--package -p= --manifest-path --locked --frozen --offline --quiet -q --verbose -v'),
  }),
  go: subcommands({
    'list mod version': only(
      '-json -m -u -versions -retracted -deps -tags -test -find -f -e -v -vendor -reuse -mod=readonly -mod=vendor -go',
    ),
  }),
  composer: subcommands({
    'show info outdated licenses': only(
      '--all --installed -i --locked --platform -p --available -a --self -s --name-only -N --path -P --tree -t --latest ' +
        '-l --outdated -o --minor-only -m --patch-only --direct -D --strict --format -f= --no-dev --no-plugins --no-ansi',
    ),
  }),
  gem: subcommands({
    'list info dependency environment': only(
      '--local -l --remote -r --both -b --all -a --details -d --installed -i --exact -e --versions --prerelease ' +
        '--version -v= --reverse-dependencies -R --quiet -q',
    ),
  }),
  bundle: subcommands({
    'list info outdated': only(
      '--name-only --paths --path --version --only-group --without-group --local --pre --source --strict --parseable ' +
        '--porcelain --group --groups --major --minor --patch',
    ),
  }),
};

const REGISTRY_PACKAGE = /^(?:@[\w.-]+\/)?\w[\w.-]*(?:@[^/:]*)?$/;

/**
 * Requires the name of a package in the registry. For a package in a repository, npm runs the scripts that build it.
 * Without a name, npm uses the name in the project's own files, which can be such a repository.
 */
function asksRegistry([name]: readonly Word[]): string | undefined {
  return name?.isExact && REGISTRY_PACKAGE.test(name.text)
    ? undefined
    : 'Begin with the name of a package of the registry, as in `npm view react versions`';
}

function keepsLockFile(args: readonly Word[]): string | undefined {
  return args.some(({ text }) => ['--locked', '--frozen', '--no-deps'].includes(text))
    ? undefined
    : 'It may write Cargo.lock. Add --locked';
}
