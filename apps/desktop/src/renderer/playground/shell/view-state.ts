/* oxlint-disable zorva-agent/no-localstorage -- these keys are the playground's own, without the windows' prefix */
import { useEffect, useState } from 'react';
import * as z from 'zod';
import type { Size } from '../resize.ts';

interface Stored<Value> {
  key: string;
  /**
   * Converts the stored text to the value. `text` is null if nothing is stored. If this throws, the stored text is
   * ignored.
   */
  read(text: string | null): Value;
  /** Returns the text to store, or null to remove the key. */
  write(value: Value): string | null;
}

export const SMALLEST_SIZE: Size = { width: 100, height: 100 };
export const DEFAULT_SIZE: Size = { width: 800, height: 600 };

export const STORED_SELECTION: Stored<string | null> = {
  key: 'playground-selected-component',
  read: (text) => text,
  write: (id) => id,
};

export const STORED_PANEL: Stored<boolean> = {
  key: 'playground-variants-sidebar-open',
  read: (text) => text !== 'false',
  write: String,
};

export const STORED_GROUPS: Stored<ReadonlySet<string>> = {
  key: 'playground-expanded-categories',
  read: (text) => new Set(z.array(z.string()).parse(JSON.parse(text ?? '[]'))),
  write: (names) => JSON.stringify([...names]),
};

const side = (smallest: number) => z.number().transform((pixels) => Math.max(smallest, pixels));
const sizeSchema = z.object({ width: side(SMALLEST_SIZE.width), height: side(SMALLEST_SIZE.height) });

export const STORED_SIZE: Stored<Size> = {
  key: 'playground-preview-size',
  read: (text) => (text === null ? DEFAULT_SIZE : sizeSchema.parse(JSON.parse(text))),
  write: (size) => (size === DEFAULT_SIZE ? null : JSON.stringify(size)),
};

/**
 * Returns a state that is kept in the browser's storage, so that it survives a reload. If the storage cannot be used,
 * the state is lost at a reload.
 */
export function useStored<Value>(stored: Stored<Value>) {
  const [value, setValue] = useState(() => load(stored));
  useEffect(() => save(stored.key, stored.write(value)), [stored, value]);
  return [value, setValue] as const;
}

function load<Value>({ key, read }: Stored<Value>): Value {
  try {
    return read(localStorage.getItem(key));
  } catch {
    return read(null);
  }
}

function save(key: string, text: string | null): void {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
  } catch {
    // The storage is disabled or full, so the state is not stored.
  }
}
