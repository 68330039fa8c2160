/*
 * Describes the input fields for a credential request and turns the typed texts into the answer.
 * The two functions are linked only by position: the text at index 0 belongs to the first field,
 * and so on. Both must therefore get the same question, and a change to the order of the fields in
 * one needs the same change in the other.
 */
import type { CredentialRequest, CredentialResponse } from '../../../../shared/types.ts';

export type CredentialQuestion = Partial<
  Pick<CredentialRequest, 'mode' | 'labels' | 'headerName' | 'headerNames' | 'passwordRequired'>
>;

interface CredentialField {
  kind: 'username' | 'password' | 'value' | 'header';
  /** Password managers use this name. */
  name: string;
  autoComplete: string;
  label: string;
  /** Shown in grey after the label. */
  note?: string;
  placeholder: string;
}

export function credentialFields(question: CredentialQuestion): CredentialField[] {
  const { mode, labels, headerName, passwordRequired = true } = question;
  // The label is put in lower case inside the placeholder: "API Key" gives "Enter api key".
  const prompt = (label: string) => ({ label, placeholder: `Enter ${label.toLowerCase()}` });
  if (mode === 'basic') {
    // `||` instead of `??`, so that an empty label also gets the default.
    const password = labels?.password || 'Password';
    return [
      { kind: 'username', name: 'username', autoComplete: 'username', ...prompt(labels?.username || 'Username') },
      {
        kind: 'password',
        name: 'password',
        autoComplete: 'current-password',
        ...(passwordRequired
          ? prompt(password)
          : { label: `${password} (optional)`, placeholder: 'Optional - leave blank' }),
      },
    ];
  }
  if (mode === 'multi-header' && question.headerNames?.length) {
    // Header names keep their letter case in the placeholder, unlike the labels above.
    return question.headerNames.map((name) => ({
      kind: 'header',
      name,
      autoComplete: 'off',
      label: name,
      placeholder: `Enter ${name}`,
    }));
  }
  return [
    {
      kind: 'value',
      name: 'credential',
      autoComplete: 'current-password',
      note: mode === 'header' ? headerName : undefined,
      ...prompt(labels?.credential || (mode === 'bearer' ? 'Bearer Token' : 'API Key')),
    },
  ];
}

/** Creates the answer from the texts of the fields. Returns null if something is missing. */
export function credentialAnswer(question: CredentialQuestion, texts: readonly string[]): CredentialResponse | null {
  const { mode, headerNames = [], passwordRequired = true } = question;
  // A missing text counts as empty, and so does one of spaces only. Pasted line breaks at the ends
  // are removed too.
  const textAt = (index: number) => texts[index]?.trim() ?? '';
  const answer = { type: 'credential', cancelled: false } as const;
  if (mode === 'basic') {
    // A password manager may fill in a password that the service does not need. It is not sent.
    const [username, password] = [textAt(0), passwordRequired ? textAt(1) : ''];
    // An optional password is sent as an empty string, so the answer has the same shape in both
    // cases. The username is needed in either case.
    return username && (password || !passwordRequired) ? { ...answer, username, password } : null;
  }
  if (mode === 'multi-header') {
    const headers = headerNames.map((name, index) => [name, textAt(index)] as const);
    // `every` is true for an empty list, so the length has to be checked as well.
    const isComplete = headers.length > 0 && headers.every(([, value]) => value);
    return isComplete ? { ...answer, headers: Object.fromEntries(headers) } : null;
  }
  return textAt(0) ? { ...answer, value: textAt(0) } : null;
}
