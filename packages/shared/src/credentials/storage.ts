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
/**
 * The name of the temporary file is always the same, so that each write also removes what a killed write left behind.
 * Two writers cannot use it at once, because they hold a lock.
 */
export const TEMPORARY_NAME = 'credentials.enc.tmp';

/** Returns the credential files of this instance and of the default instance, with their copies. */
export function credentialFiles(): string[] {
  return [...new Set([dirname(getCredentialsPath()), LEGACY_CONFIG_DIR])].flatMap(credentialFilesIn);
}

function credentialFilesIn(folder: string): string[] {
  const isCopy = (name: string) => /^credentials\.enc(?:\.unreadable-|.*\.tmp$)/.test(name);
  const copies = existsSync(folder) ? readdirSync(folder).filter(isCopy) : [];
  return [basename(getCredentialsPath()), ...copies].map((name) => join(folder, name));
}

/** Matches credentials that have the same value in every given field. */
export type CredentialFilter = Partial<CredentialId>;

/** A credential file that exists but cannot be used. */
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
  // The entries need no further check, because only the application can write a file that this machine's key opens.
  credentials: z.record(z.string(), z.custom<StoredCredential>()),
  metadata: z.object({ createdAt: z.number(), updatedAt: z.number() }),
});

type CredentialStoreFile = z.infer<typeof credentialStoreSchema>;

/**
 * Stores the credentials in an encrypted file. Every operation reads the file again, because another instance of the
 * application may change it. Only the derived keys are cached, because deriving one takes long.
 */
export class SecureStorageBackend {
  readonly name = 'secure-storage';
  /**
   * Set if an unusable credential file was replaced with a new one since the application started. The credentials in
   * the old file are then missing.
   */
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

  /** Returns the ids of the matching credentials, in the order in which the credentials were first stored. */
  list(filter: CredentialFilter = {}): Promise<CredentialId[]> {
    return this.enqueue(async () => {
      const file = await this.loadStore();
      if (file.state !== 'open') return [];
      const ids = Object.keys(file.store.credentials).map(accountToCredentialId);
      return ids.filter((id) => id !== null).filter((id) => passes(id, filter));
    });
  }

  /** Returns why the existing file cannot be used, or null if there is no problem. */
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

  /** Stores the credential only if the stored one still has this refresh token. Returns whether it was stored. */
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

  /** Returns whether the credential existed. */
  delete(id: CredentialId): Promise<boolean> {
    return this.deleteWhere((account) => account === credentialIdToAccount(id));
  }

  deleteAll(filter: CredentialFilter): Promise<boolean> {
    return this.deleteWhere((account) => {
      const id = accountToCredentialId(account);
      return id !== null && passes(id, filter);
    });
  }

  /** Deletes the file and every copy of it, even if they cannot be read. */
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

  /** Writes the file only if `edit` returns true. */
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

  /**
   * Copies the unusable file before it is replaced, because another machine may still be able to open it. The original
   * is not moved, so that it stays in place if the disk is full.
   */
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
      restrictToOwner();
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
    // The file may still belong to this machine, so it counts as "unreadable". An "undecryptable" file would be
    // replaced at the next change.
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

  /** Runs the operations one after the other, in the order of the calls. */
  private enqueue<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = this.lastOperation.then(operation);
    this.lastOperation = result.catch(() => {}); // The caller handles the error.
    return result;
  }
}

function lockFile(): string {
  return join(ensureInstanceDir(), 'credentials.enc.lock');
}

/**
 * Restricts the file to its owner. A restored or copied file may be readable by all accounts, and each of them can
 * derive the key.
 */
function restrictToOwner(): void {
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

/**
 * Returns null if the content is malformed. The parser's own error is dropped, because its message would quote the
 * secrets.
 */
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
