import { fileAddress, type Manifest } from '../../src/main/updates/manifest.ts';
import { releasePaths } from '../../src/main/updates/release.ts';
import { put, shellWord } from './steps.ts';

const LAUNCHER = `#!/bin/sh
# Works wherever its folder lies, also through a link.
self=$0
[ -L "$self" ] && self=$(readlink -f "$self")
case $self in */*) folder=\${self%/*} ;; *) folder=. ;; esac
exec "$folder/runtime/node" "$folder/app/launch.js" "$@"
`;

export function writeShellLauncher(folder: string): Promise<void> {
  return put(releasePaths(folder, 'linux').launcher, LAUNCHER, 0o755);
}

/** Returns a script that downloads, checks and unpacks this archive for the current user. */
export function installScript(webFolder: string, { file, sha256, version }: Manifest): string {
  return `#!/bin/sh
# Installs Tolvan Rudozivori ${version} for this user. It keeps itself up to date from then on.
set -eu

install_app() {
  address=${shellWord(fileAddress(webFolder, file).href)}
  data=\${XDG_DATA_HOME:-$HOME/.local/share}
  mkdir -p "$data" "$HOME/.local/bin"
  scratch=$(mktemp -d "$data/tolvan-agents.XXXXXX")
  trap 'rm -rf "$scratch"' EXIT

  if command -v curl >/dev/null; then curl -fL# -o "$scratch/archive" "$address"; else wget -qO "$scratch/archive" "$address"; fi
  if command -v sha256sum >/dev/null; then sum=$(sha256sum <"$scratch/archive"); else sum=$(shasum -a 256 <"$scratch/archive"); fi
  if [ "\${sum%% *}" != ${sha256} ]; then
    echo 'The checksum of the download is wrong. Nothing was installed.' >&2
    exit 1
  fi

  mkdir "$scratch/new"
  tar -xzf "$scratch/archive" -C "$scratch/new" --strip-components=1
  if [ -e "$data/tolvan-agents" ]; then mv "$data/tolvan-agents" "$scratch/old"; fi
  mv "$scratch/new" "$data/tolvan-agents"
  ln -sf "$data/tolvan-agents/tolvan-agents" "$HOME/.local/bin/tolvan-agents"
  echo "Installed. Start it with $HOME/.local/bin/tolvan-agents"
}

# Last, so that a script that arrives in part does nothing.
install_app
`;
}
