/*
 * Checks that typed text outlives the form's unmounting and is dropped once it has been sent.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { CredentialForm } from './credential-form.tsx';

test('a typed credential is kept while the user looks at another session, and removed after it is sent', () => {
  const responses: unknown[] = [];
  // Unmounts the previous form first, so its React state is gone and only text kept under the
  // request ID "one" can reappear. The pattern matches any placeholder, so the form must have
  // exactly one field.
  const open = () => {
    cleanup();
    const request = { requestId: 'one', mode: 'bearer' } as const;
    render(<CredentialForm request={request} onResponse={(response) => responses.push(response)} />);
    return screen.getByPlaceholderText<HTMLInputElement>(/./);
  };
  fireEvent.change(open(), { target: { value: 'secret' } });
  expect(open().value).toBe('secret');
  fireEvent.click(screen.getByRole('button', { name: 'Save' }));
  expect(responses).toEqual([{ type: 'credential', cancelled: false, value: 'secret' }]);
  expect(open().value).toBe('');
});
