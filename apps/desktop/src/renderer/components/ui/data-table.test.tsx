/*
 * Tests sorting, filtering with pages, and trees by rendering `DataTable` and comparing the text
 * of its visible body cells.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { type ColumnDef, DataTable, SortableHeader } from './data-table.tsx';

afterEach(cleanup);

interface Tool {
  name: string;
  parts?: Tool[];
}

const columns: ColumnDef<Tool>[] = [
  { accessorKey: 'name', header: ({ column }) => <SortableHeader column={column} title="Name" /> },
];
/**
 * Neither sorted upwards nor downwards, so each click in the sorting test must change the order.
 * `parts` has no effect until a test passes `getSubRows`.
 */
const tools: Tool[] = [{ name: 'Saw', parts: [{ name: 'Blade' }] }, { name: 'Axe' }, { name: 'Drill' }];
/**
 * Header cells have the role `columnheader`, so the result holds body cells only.
 */
const shown = () =>
  screen
    .getAllByRole('cell')
    .map((cell) => cell.textContent)
    .join();

test('a header sorts up, down and up again', () => {
  // The page size is 2, but all three rows are expected because `pagination` is not set.
  render(<DataTable columns={columns} data={tools} pageSize={2} />);
  for (const order of ['Axe,Drill,Saw', 'Saw,Drill,Axe', 'Axe,Drill,Saw']) {
    fireEvent.click(screen.getByText('Name'));
    expect(shown()).toBe(order);
  }
});

test('a new filter starts at the first page, and ignores letter case', () => {
  const table = (filter: string) => (
    <DataTable columns={columns} data={tools} pagination pageSize={2} globalFilter={filter} />
  );
  const { rerender } = render(table(''));
  fireEvent.click(screen.getByText('Next'));
  // Three rows in pages of two leave one for the second page.
  expect(shown()).toBe('Drill');
  rerender(table('a'));
  // Two rows match and fill just one page, so staying on the second page would show neither.
  expect(shown()).toBe('Saw,Axe');
  rerender(table('hammer'));
  expect(shown()).toBe('No results.');
});

test('a tree starts open, and a child that matches is found under its parent', () => {
  const table = (filter: string) => (
    <DataTable columns={columns} data={tools} getSubRows={(tool) => tool.parts} globalFilter={filter} />
  );
  const { rerender } = render(table(''));
  expect(shown()).toBe('Saw,Blade,Axe,Drill');
  rerender(table('blade'));
  // Saw does not match but stays as the parent of Blade. Axe and Drill have no match and
  // disappear.
  expect(shown()).toBe('Saw,Blade');
});
