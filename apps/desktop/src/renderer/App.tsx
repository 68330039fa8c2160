import { useAtomValue } from 'jotai';
import type { ReactNode } from 'react';
import { homeDirAtom, windowFocusAtom } from './window-state.ts';

export function App() {
  const homeDir = useAtomValue(homeDirAtom);
  const hasFocus = useAtomValue(windowFocusAtom);
  return (
    <main lang="ja" className="grid min-h-screen place-content-center grid-cols-[min(100%,27rem)] p-10">
      <h1 className="text-4xl font-semibold tracking-tight">Tolvan Agents</h1>
      <dl className="mt-9 divide-y divide-foreground/10 border-y border-foreground/10 text-sm">
        <Fact name="ホームフォルダー">
          <span className="font-mono">{homeDir}</span>
        </Fact>
        <Fact name="ウィンドウ">
          <span
            className={`mr-2.5 inline-block size-2 rounded-full transition-colors duration-500 ${hasFocus ? 'bg-accent' : 'bg-foreground/20'}`}
          />
          {hasFocus === null ? '変化を待っています' : hasFocus ? '選択中' : '選択されていません'}
        </Fact>
      </dl>
    </main>
  );
}

function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="flex justify-between gap-8 py-4">
      <dt className="shrink-0 text-foreground/60">{name}</dt>
      <dd className="text-right wrap-anywhere">{children}</dd>
    </div>
  );
}
