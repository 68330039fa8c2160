/*
 * Checks the settings controls through the DOM that they draw: what is shown, which callbacks run
 * and in which order. The controls get fixed values, so a click never changes what they show as
 * chosen. The assertions look at the recorded calls instead.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { SearchableModelInput } from './searchable-model-input.tsx';
import { SettingsCard } from './settings-card.tsx';
import { SettingsTextarea } from './settings-input.tsx';
import { SettingsMenuSelect } from './settings-menu-select.tsx';
import { SettingsRadioCard, SettingsRadioGroup, SettingsRadioOption } from './settings-radio.tsx';
import { SettingsToggle } from './settings-toggle.tsx';

// `screen` searches the whole document, so a tree left over from an earlier test would make the
// queries for a single element fail.
afterEach(cleanup);

/**
 * Each text has its own prefix, so a search for a description cannot match a label or a value by
 * accident.
 */
const options = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    value: `v${index}`,
    label: `L${index}`,
    description: `説明${index}`,
  }));

test('a card draws lines only between existing rows', () => {
  const { container } = render(
    <SettingsCard>
      {0}
      <p>A</p>
      {null}
      {''}
      <p>B</p>
    </SettingsCard>,
  );
  // Of the five children, only the two paragraphs count as rows, so there is one line. The text
  // "AB" also proves that the 0 is not printed.
  expect(container.querySelectorAll('[data-slot="settings-separator"]')).toHaveLength(1);
  expect(container.textContent).toBe('AB');
});

// Without an explicit `searchable`, the field appears from nine options on. An explicit value wins
// over the count in both directions.
test.each([
  [8, undefined, false],
  [9, undefined, true],
  [20, false, false],
  [2, true, true],
])('a menu of %i options, searchable %s, has a search field: %s', (count, searchable, hasField) => {
  render(<SettingsMenuSelect value="" onValueChange={() => {}} options={options(count)} searchable={searchable} />);
  fireEvent.click(screen.getByText('Select...'));
  expect(screen.queryByRole('textbox') !== null).toBe(hasField);
});

test('a menu searches descriptions too, ends its preview after a choice, and forgets its search', () => {
  const calls: unknown[] = [];
  const record = (value: string | null) => calls.push(value);
  render(<SettingsMenuSelect value="v0" onValueChange={record} onHover={record} options={options(9)} />);
  fireEvent.click(screen.getByRole('combobox'));
  fireEvent.change(screen.getByRole('textbox'), { target: { value: '説明3' } });
  fireEvent.click(screen.getByRole('option'));
  // The click sends no pointer events, so the null comes from the choice itself and not from a
  // pointer that leaves the list.
  expect(calls).toEqual(['v3', null]);
  fireEvent.click(screen.getByRole('combobox'));
  // The earlier search left one option. All nine are back only if the second opening starts with
  // an empty search.
  expect(screen.getAllByRole('option')).toHaveLength(9);
});

test('choosing a model from the list changes the value and then saves it', async () => {
  const calls: string[] = [];
  render(
    <SearchableModelInput
      value=""
      models={[{ id: 'nameless' }]}
      onChange={(id) => calls.push(id)}
      onBlur={() => calls.push('saved')}
    />,
  );
  fireEvent.click(screen.getByRole('button'));
  fireEvent.click(await screen.findByRole('option', { name: 'nameless' }));
  // The order matters: a caller that saves on blur must already have received the new id.
  expect(calls).toEqual(['nameless', 'saved']);
});

// The second column lists the expected calls with their arguments: `[[true]]` is one call with
// `true`, and `[]` is no call.
test.each([
  [false, [[true]]],
  [true, []],
])("a click on a switch's description, disabled %s", (disabled, calls) => {
  const onCheckedChange = vi.fn();
  render(<SettingsToggle label="A" description="About A" checked={false} {...{ disabled, onCheckedChange }} />);
  fireEvent.click(screen.getByText('About A'));
  expect(onCheckedChange.mock.calls).toEqual(calls);
});

// Card A claims to be selected, but the group's value is "b", so A must be neither checked nor
// expanded.
test('inside a group, the group decides what is chosen, and receives the choice', () => {
  const onValueChange = vi.fn();
  render(
    <SettingsRadioGroup value="b" onValueChange={onValueChange}>
      <SettingsRadioCard value="a" label="A" selected expandedContent="More of A" />
      <SettingsRadioOption value="b" label="B" />
    </SettingsRadioGroup>,
  );
  expect(screen.getByRole('radio', { checked: true }).textContent).toContain('B');
  expect(screen.queryByText('More of A')).toBeNull();
  fireEvent.click(screen.getByRole('radio', { name: 'A' }));
  expect(onValueChange.mock.calls).toEqual([['a']]);
});

// The limit itself is still valid: 3 of 3 characters set no `aria-invalid`, and 4 of 3 set it to
// "true".
test.each([
  ['abc', null],
  ['abcd', 'true'],
])('a limit of three shows a counter and does not shorten %s', (value, isInvalid) => {
  render(<SettingsTextarea value={value} onChange={() => {}} maxLength={3} />);
  screen.getByText(`${value.length}/3`);
  expect(screen.getByRole('textbox').getAttribute('aria-invalid')).toBe(isInvalid);
  expect(screen.getByRole('textbox').hasAttribute('maxlength')).toBe(false);
});
