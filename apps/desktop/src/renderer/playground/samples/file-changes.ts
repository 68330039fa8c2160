/*
 * Provides file changes as pairs of complete texts, before and after, for previews that show
 * differences. Edits go through a helper that ends both texts with a line break, while the newly
 * written file is assembled directly from an imported text. Text that both sides share is kept in
 * constants, so that a change consists of just the intended lines.
 */
import type { FileChange } from '@zorva-agent/ui/tools/file-changes.ts';
import rateLimiter from './texts/rate-limiter.ts.txt?raw';

const IMPORTS = "import { OAuthClient } from './oauth';\nimport { TokenManager } from './tokens';";
/**
 * The interface is left open on purpose of reuse: each side appends its own ending, so the
 * difference is the added fields and not the closing brace.
 */
const OPTIONS = 'export interface OAuthOptions {\n  clientId: string;\n  redirectUri: string;\n  scopes: string[];';

/**
 * Both sides get the same final line break, so the end of the text does not count as a difference.
 * Pass texts without one, or they end with an empty line.
 */
const edit = (id: string, filePath: string, original: string, modified: string): FileChange => ({
  id,
  filePath,
  toolType: 'Edit',
  original: `${original}\n`,
  modified: `${modified}\n`,
});

/**
 * Not built with `edit`, which would set the tool type to Edit and add a line break to both texts.
 * Its id fits its place as the third of authChanges.
 */
export const newFile: FileChange = {
  id: 'change-3',
  filePath: '/src/middleware/rate-limiter.ts',
  toolType: 'Write',
  original: '',
  modified: rateLimiter,
};

/**
 * Changes of several files. The first and the last one affect the same file, to show how the overlay groups changes by
 * file.
 */
export const authChanges = [
  edit(
    'change-1',
    '/src/auth/index.ts',
    `async authenticate(credentials: Credentials) {
  const token = await this.oauth.getToken(credentials);
  return this.sessions.create(token);
}`,
    `async authenticate(credentials: Credentials) {
  this.validate(credentials);

  const verifier = createVerifier();
  const challenge = await challengeOf(verifier);

  const token = await this.oauth.getToken(credentials, {
    codeChallenge: challenge,
    codeChallengeMethod: 'S256',
  });

  await this.verifiers.set(credentials.userId, verifier);
  return this.sessions.create(token);
}`,
  ),
  edit(
    'change-2',
    '/src/auth/oauth.ts',
    `${OPTIONS}\n}`,
    `${OPTIONS}
  /** The hash of the PKCE verifier. */
  codeChallenge?: string;
  /** The hash method. */
  codeChallengeMethod?: 'S256';
}`,
  ),
  newFile,
  edit(
    'change-4',
    '/src/auth/index.ts',
    IMPORTS,
    `${IMPORTS}\nimport { RateLimiter } from '../middleware/rate-limiter';\nimport { AuditLog } from './audit';`,
  ),
];

/**
 * A single change and not a list, unlike authChanges. It mixes lines that stay, lines that are
 * replaced and lines that are added.
 */
export const buttonChange = edit(
  'single-1',
  '/src/components/Button.tsx',
  `export function Button({ children, onClick }: Props) {
  return (
    <button onClick={onClick}>
      {children}
    </button>
  );
}`,
  `export function Button({ children, onClick, variant = 'primary', disabled }: Props) {
  return (
    <button
      onClick={onClick}
      disabled={disabled}
      className={classes(variant, disabled && 'dimmed')}
    >
      {children}
    </button>
  );
}`,
);
