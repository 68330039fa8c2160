import { isRecord } from '@zorva-agent/core/utils';
import { atomicWriteFileSync, keepDamagedFile, readJsonFileSync, removeLink, whileLocked } from '../../utils/index.ts';

// Small files that contain records by their ids, as one JSON object. The runtimes write them and the main process reads
// them.

/** Returns no records if the file is missing or unreadable. Invalid records are skipped. */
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

/** Changes the records under a lock, because several processes may write the file. Its folder must exist. */
export async function changeRecords<Entry>(
  file: string,
  isEntry: (value: unknown) => value is Entry,
  change: (records: Map<string, Entry>) => void,
): Promise<void> {
  await whileLocked(`${file}.lock`, async () => {
    removeLink(file); // the file may be in the folder of a session from a stranger
    keepDamagedFile(file, readJsonFileSync);
    const records = readRecords(file, isEntry);
    change(records);
    atomicWriteFileSync(file, JSON.stringify(Object.fromEntries(records)), { mode: 0o600 });
  });
}
