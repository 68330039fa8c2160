import { isRecord } from '@zorva-agent/core/utils';
import { atomicWriteFileSync, keepDamagedFile, readJsonFileSync, whileLocked } from '../../utils/index.ts';

// Small files with one JSON object of records by id. The runtimes write them and the main process reads them.

/** None when there is no file, or nothing can be read of it. */
export function readRecords<Entry>(file: string, isEntry: (value: unknown) => value is Entry): Map<string, Entry> {
  const records = new Map<string, Entry>();
  let stored: unknown;
  try {
    stored = readJsonFileSync(file);
  } catch {
    return records;
  }
  if (isRecord(stored)) for (const [id, entry] of Object.entries(stored)) if (isEntry(entry)) records.set(id, entry);
  return records;
}

/** Changes the file as it is then, whoever else writes it. Its folder must exist. */
export async function changeRecords<Entry>(
  file: string,
  isEntry: (value: unknown) => value is Entry,
  change: (records: Map<string, Entry>) => void,
): Promise<void> {
  await whileLocked(`${file}.lock`, async () => {
    keepDamagedFile(file, readJsonFileSync);
    const records = readRecords(file, isEntry);
    change(records);
    atomicWriteFileSync(file, JSON.stringify(Object.fromEntries(records)), { mode: 0o600 });
  });
}
