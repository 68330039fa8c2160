import { chmodSync, copyFileSync, existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { CredentialId, StoredCredential } from '@zorva-agent/core';
import { explainReason, hasCode, reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { ensureInstanceDir, getCredentialsPath, LEGACY_CONFIG_DIR } from '../directories/index.ts';
import { atomicWriteFileSync, createLogger, whileLocked } from '../utils/index.ts';
import { accountToCredentialId, credentialIdToAccount } from './identifiers.ts';
import { deriveKey, getStableMachineId, passwordsOf, type Passwords } from './machine-keys.ts';
import { newSalt, saltOf, seal, unseal } from './sealed-file.ts';

const log = createLogger('credentials');
/** Always the same, so that each write removes what a killed one has left. The lock keeps writers apart. */
export const TEMPORARY_NAME = 'credentials.enc.tmp';

/** The credential files of this instance and of the usual one, and their copies. */
export function credentialFiles(): string[] {
  return [...new Set([dirname(getCredentialsPath()), LEGACY_CONFIG_DIR])].flatMap(credentialFilesIn);
}

function credentialFilesIn(folder: string): string[] {
  const isCopy = (name: string) => /^credentials\.enc(?:\.unreadable-|.*\.tmp$)/.test(name);
  const copies = existsSync(folder) ? readdirSync(folder).filter(isCopy) : [];
  return [basename(getCredentialsPath()), ...copies].map((name) => join(folder, name));
}

/** What is given must be the same. */
export type CredentialFilter = Partial<CredentialId>;

/** A credential file that is there and gives no credentials. */
export interface UnusableFile {
  state: 'unreadable' | 'corrupted' | 'undecryptable';
  reason: string;
}

type CredentialFile =
  | { state: 'missing' }
  | { state: 'open'; store: CredentialStoreFile; salt: Buffer; hasOldKey: boolean }
  | UnusableFile;

const credentialStoreSchema = z.object({
  version: z.number(),
  // Only we seal a file that a key of this machine opens: the records are as they were given.
  credentials: z.record(z.string(), z.custom<StoredCredential>()),
  metadata: z.object({ createdAt: z.number(), updatedAt: z.number() }),
});

type CredentialStoreFile = z.infer<typeof credentialStoreSchema>;

/**
 * The credentials in their encrypted file. Another instance of the application may share it, so each operation reads it
 * anew. What is kept are the keys, which take long to derive.
 */
export class SecureStorageBackend {
  readonly name = 'secure-storage';
  /** What a new file took the place of since the application started: the credentials in it are missing. */
  replacedFile: UnusableFile | null = null;

  private readonly lookUpMachineId: () => Promise<string | null>;
  private knownPasswords: Passwords | undefined;
  private readonly keys = new Map<string, Buffer>();
  private lastOperation: Promise<unknown> = Promise.resolve();

  constructor(lookUpMachineId = getStableMachineId) {
    this.lookUpMachineId = lookUpMachineId;
  }

  get(id: CredentialId): Promise<StoredCredential | null> {
    return this.enqueue(async () => {
      const file = await this.loadStore();
      return file.state === 'open' ? (file.store.credentials[credentialIdToAccount(id)] ?? null) : null;
    });
  }

  /** In the order in which they were first stored. */
  list(filter: CredentialFilter = {}): Promise<CredentialId[]> {
    return this.enqueue(async () => {
      const file = await this.loadStore();
      if (file.state !== 'open') return [];
      const ids = Object.keys(file.store.credentials).map(accountToCredentialId);
      return ids.filter((id) => id !== null).filter((id) => passes(id, filter));
    });
  }

  /** Why there are no credentials although there is a file. */
  findProblem(): Promise<UnusableFile | null> {
    return this.enqueue(async () => {
      const file = await this.loadStore();
      return file.state === 'missing' || file.state === 'open' ? null : file;
    });
  }

  async set(id: CredentialId, credential: StoredCredential): Promise<void> {
    await this.enqueue(() =>
      this.change((credentials) => {
        credentials[credentialIdToAccount(id)] = credential;
        return true;
      }),
    );
  }

  /** Only while the stored credential has this refresh token. Returns whether it had. */
  replace(id: CredentialId, refreshToken: string, credential: StoredCredential): Promise<boolean> {
    const account = credentialIdToAccount(id);
    return this.enqueue(() =>
      this.change((credentials) => {
        if (credentials[account]?.refreshToken !== refreshToken) return false;
        credentials[account] = credential;
        return true;
      }),
    );
  }

  /** Returns whether there was one. */
  delete(id: CredentialId): Promise<boolean> {
    return this.deleteWhere((account) => account === credentialIdToAccount(id));
  }

  deleteAll(filter: CredentialFilter): Promise<boolean> {
    return this.deleteWhere((account) => {
      const id = accountToCredentialId(account);
      return id !== null && passes(id, filter);
    });
  }

  /** Deletes the file, whatever is in it, and every copy of it. */
  clearAll(): Promise<void> {
    return this.enqueue(() =>
      whileLocked(lockFile(), async () => {
        for (const file of credentialFilesIn(dirname(getCredentialsPath()))) rmSync(file, { force: true });
        this.keys.clear();
        this.replacedFile = null;
      }),
    );
  }

  private deleteWhere(isMeant: (account: string) => boolean): Promise<boolean> {
    return this.enqueue(() =>
      this.change((credentials) => {
        const accounts = Object.keys(credentials).filter(isMeant);
        for (const account of accounts) delete credentials[account];
        return accounts.length > 0;
      }),
    );
  }

  /** `edit` returns whether there is anything to write. */
  private async change(edit: (credentials: CredentialStoreFile['credentials']) => boolean): Promise<boolean> {
    const passwords = await this.passwords();
    return whileLocked(lockFile(), async () => {
      const file = await this.read(passwords);
      if (file.state === 'unreadable')
        throw new Error(`認証情報ファイルを読み取れません。${explainReason(file.reason)}`);
      const { store, salt } = file.state === 'open' ? file : { store: newStore(), salt: newSalt() };
      if (!edit(store.credentials)) return false;
      store.metadata.updatedAt = Date.now();
      const sealed = seal(JSON.stringify(store), await this.keyOf(passwords.current, salt), salt);
      if (file.state === 'corrupted' || file.state === 'undecryptable') this.keepAside(file);
      atomicWriteFileSync(getCredentialsPath(), sealed, { mode: 0o600, flush: true, temporaryName: TEMPORARY_NAME });
      return true;
    });
  }

  /** What is about to be replaced may still be opened elsewhere. It also stays in its place, should the disk be full. */
  private keepAside(file: UnusableFile): void {
    const kept = `${getCredentialsPath()}.unreadable-${Date.now()}`;
    copyFileSync(getCredentialsPath(), kept);
    this.replacedFile = file;
    log.error(`${file.reason}. A new one takes its place. Kept as ${kept}`);
  }

  private async loadStore(): Promise<CredentialFile> {
    const file = await this.read(await this.passwords());
    if (file.state === 'unreadable') log.debug(`Error reading from ${this.name}: ${file.reason}`);
    if (file.state === 'open' && file.hasOldKey) {
      try {
        await this.change(() => true);
      } catch (error) {
        log.debug('The credential file keeps its old key:', error);
      }
    }
    return file;
  }

  private async read({ current, older, isStandIn }: Passwords): Promise<CredentialFile> {
    let bytes: Buffer;
    try {
      bytes = readFileSync(getCredentialsPath());
      closeToOthers();
    } catch (error) {
      if (hasCode(error, 'ENOENT')) return { state: 'missing' };
      return { state: 'unreadable', reason: reasonOf(error) };
    }
    const salt = saltOf(bytes);
    if (!salt) return { state: 'corrupted', reason: 'The credential file is cut off or has another format' };
    for (const password of [current, ...older]) {
      const text = unseal(bytes, await this.keyOf(password, salt));
      if (text === null) continue;
      const store = parseStore(text);
      if (!store) return { state: 'corrupted', reason: 'The content of the credential file is malformed' };
      return { state: 'open', store, salt, hasOldKey: password !== current && !isStandIn };
    }
    // One failed look-up must not cost all credentials.
    if (isStandIn) return { state: 'unreadable', reason: 'コンピューターの識別子を確認できません。' };
    return {
      state: 'undecryptable',
      reason: 'The credential file was sealed by another machine or account, or changed since',
    };
  }

  private async passwords(): Promise<Passwords> {
    if (this.knownPasswords) return this.knownPasswords;
    const passwords = passwordsOf(await this.lookUpMachineId());
    if (!passwords.isStandIn) this.knownPasswords = passwords;
    return passwords;
  }

  private async keyOf(password: Buffer, salt: Buffer): Promise<Buffer> {
    const name = Buffer.concat([password, salt]).toString('hex');
    const key = this.keys.get(name) ?? (await deriveKey(password, salt));
    this.keys.set(name, key);
    return key;
  }

  /** What callers start without waiting happens in the order in which they did. */
  private enqueue<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = this.lastOperation.then(operation);
    this.lastOperation = result.catch(() => {}); // Its caller hears of the failure.
    return result;
  }
}

function lockFile(): string {
  return join(ensureInstanceDir(), 'credentials.enc.lock');
}

/** A file that was restored or copied may be open to all, and every account here can read what its key is made of. */
function closeToOthers(): void {
  if (process.platform === 'win32' || !(statSync(getCredentialsPath()).mode & 0o077)) return;
  try {
    chmodSync(getCredentialsPath(), 0o600);
  } catch (error) {
    log.error('Other accounts can read the credential file:', error);
  }
}

function newStore(): CredentialStoreFile {
  const now = Date.now();
  return { version: 1, credentials: {}, metadata: { createdAt: now, updatedAt: now } };
}

/** Null when it is malformed. The parser's own error would quote from the secrets. */
function parseStore(text: string): CredentialStoreFile | null {
  try {
    return credentialStoreSchema.parse(JSON.parse(text));
  } catch {
    return null;
  }
}

function passes(id: CredentialId, filter: CredentialFilter): boolean {
  const fields = ['type', 'connectionSlug', 'workspaceId', 'sourceId'] as const;
  return fields.every((field) => filter[field] === undefined || filter[field] === id[field]);
}
