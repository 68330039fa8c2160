/*
 * Checks how a setting behaves when its reads and writes finish in an unexpected order. Promises
 * are collected in arrays, and each test settles them by index, in the order it wants to examine.
 */
import { act, renderHook } from '@testing-library/react';
import { toast } from 'sonner';
import { expect, test, vi } from 'vitest';
import { useSetting } from './use-setting.ts';

/**
 * Renders `useSetting` with a stored value. Later reads and all writes stay pending until the test resolves or rejects
 * them.
 */
async function startSetting() {
  const reads: ((value: string) => void)[] = [];
  const writes: { resolve(): void; reject(error: Error): void }[] = [];
  // Records the callback that the hook subscribes with, so that `announce` can act as the main
  // process and report a changed setting.
  const onSettingsChanged = vi.fn((_: () => void) => () => {});
  Object.assign(window, { appBridge: { onSettingsChanged } });
  const { result } = renderHook(() =>
    useSetting(
      () => new Promise<string>((resolve) => reads.push(resolve)),
      () => new Promise((resolve, reject) => writes.push({ resolve, reject })),
    ),
  );
  await act(async () => reads[0]?.('stored'));
  return { result, reads, writes, announce: () => onSettingsChanged.mock.lastCall?.[0]() };
}

test('a value that is loaded late replaces neither the choice of the user nor a newer value', async () => {
  const { result, reads, writes, announce } = await startSetting();
  // The two announcements start reads 1 and 2. Read 3 starts after the write has resolved, so read
  // 1, which is answered last, is outdated by then.
  announce();
  announce();
  act(() => result.current.set('chosen'));
  await act(async () => reads[2]?.('stored'));
  expect(result.current.value).toBe('chosen');

  await act(async () => writes[0]?.resolve());
  await act(async () => reads[3]?.('chosen'));
  await act(async () => reads[1]?.('stored'));
  expect(result.current.value).toBe('chosen');
});

test('a failed write is reported, and undoes only its own choice', async () => {
  const told = vi.spyOn(toast, 'error');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { result, writes } = await startSetting();
  act(() => result.current.set('first'));
  act(() => result.current.set('second'));
  // The first choice is no longer the latest one, so its failure leaves 'second' in place. Only
  // when the second write fails does the stored value return.
  await act(async () => writes[0]?.reject(new Error('Disk full')));
  expect(result.current.value).toBe('second');
  await act(async () => writes[1]?.reject(new Error('Disk full')));
  expect(result.current.value).toBe('stored');
  expect(told.mock.lastCall?.[1]).toMatchObject({ description: 'Disk full' });
});
