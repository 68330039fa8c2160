/** Returns the message of a caught error, for logs and models. For texts that people read, use `explainFailure`. */
export function reasonOf(error: unknown, fallback = 'Unknown error'): string {
  return (error instanceof Error && error.message) || fallback;
}

/**
 * Sentences that say what happened and what the user can do. The keys match error codes and texts of the system, of
 * Node and of the browser.
 */
const CAUSES: Record<string, string> = {
  ENAMETOOLONG: '名前が長すぎます。短い名前にしてください。',
  'EACCES|EPERM': 'アクセスする権限がありません。ファイルとフォルダの権限を確認してください。',
  EROFS: '読み取り専用の場所です。別の場所を選んでください。',
  'ENOSPC|EDQUOT': 'ディスクの空き容量が足りません。空きを増やしてから、もう一度お試しください。',
  'EBUSY|ETXTBSY': '使用中です。使っているアプリを閉じてから、もう一度お試しください。',
  'EMFILE|ENFILE': '開いているファイルが多すぎます。ほかのアプリを閉じてから、もう一度お試しください。',
  'ENOENT(?=.*, mkdir)': 'この場所にはフォルダを作れません。別の場所を選んでください。',
  ENOENT: '見つかりません。移動または削除されていないか確認してください。',
  'EEXIST|ENOTEMPTY': '同じ名前のファイルがあります。別の名前にしてください。',
  ENOTDIR: 'フォルダではありません。場所を確認してください。',
  EISDIR: 'ファイルではなくフォルダです。場所を確認してください。',
  'file path is outside allowed directories':
    'ホームフォルダの外にあるファイルです。開くには、その場所を作業ディレクトリに選んでください。',
  'cannot read sensitive files': '鍵やパスワードを含むことがあるファイルなので、開けません。',
  EIO: 'ディスクを読み書きできません。ディスクの接続を確認してください。',
  'ETIMEDOUT|UND_ERR_\\w+_TIMEOUT|Request timeout|The operation was aborted due to timeout':
    '時間内に応答がありませんでした。しばらくしてから、もう一度お試しください。',
  ECONNREFUSED: '接続先が応答しません。アドレスと、サーバーが動いているかを確認してください。',
  'ECONNRESET|EPIPE|UND_ERR_SOCKET|socket hang up': '接続が途中で切れました。もう一度お試しください。',
  'ENOTFOUND|EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH|fetch failed|Failed to fetch':
    '接続できません。ネットワークとアドレスを確認してください。',
};

/** Matches the text before an error code, such as "Failed to open: " or "spawn git ". */
const LEAD = '^(?:[A-Z][^:]*: )*(?:\\S+ ){0,2}';
const LONGEST_SUBJECT = 120;

/** Explains a caught error to the user. */
export function explainFailure(error: unknown, fallback?: string): string {
  return explainReason(reasonOf(error, fallback));
}

/**
 * Explains an error text to the user. A technical text such as "ENOENT: no such file or directory, open '/a.txt'"
 * becomes a sentence that names the path. Other texts stay as they are.
 */
export function explainReason(text: string): string {
  const [, cause] = Object.entries(CAUSES).find(([names]) => new RegExp(`${LEAD}(?:${names})(?!\\w)`).test(text)) ?? [];
  // Removes a beginning such as "Failed to save file: ", because the heading above already says this in the user's
  // language.
  if (!cause) return text.replace(/^Failed to [\w ]+: (?=[^]*。$)/, '');
  // While "a.json" is being replaced, an error can name the temporary file "a.json.tmp". The pattern leaves out the
  // ending ".tmp", so that the user sees the name of the real file.
  const [, path, address] = /'(.+?)(?:(?:\.[\da-f]{12}|(?<=\.\w+))\.tmp)?'|\bE[A-Z_]+ (\S+)$/.exec(text) ?? [];
  const subject = path ?? address;
  const isShown = subject !== undefined && subject.length <= LONGEST_SUBJECT;
  return isShown ? `${cause}（${subject}）` : cause;
}

/** Whether a system call failed with one of these codes, such as "ENOENT". */
export function hasCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof Error && 'code' in error && codes.some((code) => code === error.code);
}
