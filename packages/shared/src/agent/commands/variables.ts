/** Whether a variable in front of a command decides what else runs, what it takes as orders, or where it writes. */
export function steersPrograms(name: string, value?: string): boolean {
  if (name.endsWith('PAGER') && (value === '' || value === 'cat')) return false;
  return STEERING.test(name) && !HARMLESS.test(name);
}

const STEERING = new RegExp(
  `^(?:${[
    // The shells themselves
    'IFS|ENV|BASH_?.*|ZDOTDIR|SHELL|SHELLOPTS|BASHOPTS|PS4|PWD|(?:READ)?NULLCMD',
    // Windows
    'USERPROFILE|(?:LOCAL)?APPDATA|PROGRAMDATA|COMSPEC|SYSTEMROOT|PATHEXT',
    // PowerShell's variables, which may stand in place of a program or of a file to write to
    'Host|PSVersionTable|null',
    // What every program loads
    'LD_.*|DYLD_.*|GCONV_.*|LOCPATH|NLSPATH|TEXTDOMAIN.*|TERMINFO.*|TERMCAP|MALLOC_.*|OPENSSL_.*|SSL.*|KRB5.*|GIO_.*',
    // Single programs
    'XDG_.*|LESS.*|GIT_.*|SSH_.*|RIPGREP_.*|FZF_.*|BAT_.*|GROFF_.*|MTR_.*|MAGIC|PHP_.*',
    'DOCKER_.*|COMPOSE_.*|KUBE.*|HELM_.*|GH_.*|GITHUB_.*|NODE_.*|BUN_.*|DENO_.*|(?:NPM|YARN|PNPM|COREPACK)_.*',
    'PYTHON.*|PIP_.*|PERL.*|RUBY.*|GEM_.*|BUNDLE_.*|COMPOSER_.*|_JAVA_.*|JAVA_.*|JDK_.*|DOTNET_.*|CORECLR_.*',
    'CARGO.*|RUSTC.*|RUSTUP_.*|GO[A-Z]+|CC|CXX|AR|FC|PKG_CONFIG|PREFIX|DESTDIR|ACK_.*',
    // Version managers
    '[A-Z]+ENV_.*|ASDF_.*|MISE_.*',
    // Whatever has such a name
    '.*(?:PAGER|EDITOR|VISUAL|BROWSER|ASKPASS|PATH|FLAGS|OPTIONS|CONFIG|CONFIG_DIR|PRELOAD|PROXY|HOME)',
    '.*_(?:SHELL|COMMAND|CMD|PROGRAM|WRAPPER|HOOKS?|PLUGINS?|OPTS?|ARGS|CONF|FILE)|.*OPT|.*(?<!S)RC',
  ].join('|')})$`,
  'i', // To npm and Windows capitals are the same, and to zsh `path` is PATH.
);

const HARMLESS =
  /^(?:GIT_(?:OPTIONAL_LOCKS|TERMINAL_PROMPT)|LESSCHARSET|NODE_ENV|GOOS|GOARCH|PYTHON(?:IOENCODING|UTF8)|DOCKER_CONTEXT)$/;
