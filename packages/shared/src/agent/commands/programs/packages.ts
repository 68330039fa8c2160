import type { Word } from '../words.ts';
import { all, never, only, subcommands, type Rule } from './rules.ts';

// Every setting of these programs is also a switch, and there are some for the programs that they run and the files that
// they write. So it is said here which ones pass.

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
  // For a package under that path, it starts Mercurial in the folder that the package names, which may be a stranger's.
  freeze: all(pipSwitches, never('--path')),
});

/** Package managers, of which the reading subcommands are listed. */
export const packageRules: Record<string, Rule> = {
  npm: subcommands({
    'ls list outdated search explain why config': npmSwitches,
    'view info show': all(npmSwitches, asksRegistry),
    // To check signatures it asks for the versions that the project's copies of its packages claim to be: also repositories.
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
 * To look at a package that lies in a repository, npm runs the scripts that build it. Without a name it looks at what the
 * project calls itself, and that can be such a repository.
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
