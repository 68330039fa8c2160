/**
 * Checks whether a variable before a command, as in `PAGER=x git log`, can decide which other programs run, which
 * settings they read or where they write.
 */
export function steersPrograms(name: string, value?: string): boolean {
  if (name.endsWith('PAGER') && (value === '' || value === 'cat')) return false;
  // With a slash, the value names a file of translations. Programs use these texts as formats for `printf`, and a harmful
  // format can print or change the program's memory.
  if (/^(?:LANG|LANGUAGE|LC_\w+)$/i.test(name)) return !/^[\w.:@-]*$/.test(value ?? '/');
  return STEERING.test(name) && !HARMLESS.test(name);
}

const STEERING = new RegExp(
  `^(?:${[
    // read by the shells
    'IFS|ENV|BASH_?.*|ZDOTDIR|SHELL|SHELLOPTS|BASHOPTS|PS4|PWD|(?:READ)?NULLCMD',
    // read by Windows and its programs
    'USERPROFILE|(?:LOCAL)?APPDATA|PROGRAMDATA|COMSPEC|SYSTEMROOT|PATHEXT',
    // PowerShell's own variables. The check allows them as a command, as in `$Host`, or after `>`, as in `> $null`. If
    // a script could set them, bash would run the program or write the file that they name.
    'Host|PSVersionTable|null',
    // read by every program
    'LD_.*|DYLD_.*|GCONV_.*|LOCPATH|NLSPATH|TEXTDOMAIN.*|TERMINFO.*|TERMCAP|MALLOC_.*|OPENSSL_.*|SSL.*|KRB5.*|GIO_.*',
    // read by single programs
    'XDG_.*|LESS.*|MORE|PS_.*|CMD_ENV|I_WANT_A_BROKEN_PS|GIT_.*|SSH_.*|RIPGREP_.*|FZF_.*|BAT_.*|GROFF_.*|MTR_.*',
    'MAGIC|PHP_.*',
    'DOCKER_.*|COMPOSE_.*|KUBE.*|HELM_.*|GH_.*|GITHUB_.*|NODE_.*|BUN_.*|DENO_.*|(?:NPM|YARN|PNPM|COREPACK)_.*',
    'PYTHON.*|PIP_.*|PERL.*|RUBY.*|GEM_.*|BUNDLE_.*|COMPOSER.*|_JAVA_.*|JAVA_.*|JDK_.*|DOTNET_.*|CORECLR_.*',
    'CARGO.*|RUSTC.*|RUSTUP_.*|GO[A-Z]+|CC|CXX|AR|FC|PKG_CONFIG|PREFIX|DESTDIR|ACK_.*',
    // version managers
    '[A-Z]+ENV_.*|ASDF_.*|MISE_.*',
    // variables of any program whose names end like this
    '.*(?:PAGER|EDITOR|VISUAL|BROWSER|ASKPASS|PATH|FLAGS|OPTIONS|CONFIG|CONFIG_DIR|PRELOAD|PROXY|HOME)',
    '.*_(?:SHELL|COMMAND|CMD|PROGRAM|WRAPPER|HOOKS?|PLUGINS?|OPTS?|ARGS|CONF|FILE)|.*OPT|.*(?<!S)RC',
  ].join('|')})$`,
  'i', // npm and Windows ignore the case of variables, and in zsh `path` is the same as PATH
);

const HARMLESS =
  /^(?:GIT_(?:OPTIONAL_LOCKS|TERMINAL_PROMPT)|LESSCHARSET|NODE_ENV|GOOS|GOARCH|PYTHON(?:IOENCODING|UTF8)|DOCKER_CONTEXT)$/;
