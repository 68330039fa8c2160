import { createContext, type ReactNode, use } from 'react';

const ShikiThemeContext = createContext<string | null>(null);

export function ShikiThemeProvider({ shikiTheme, children }: { shikiTheme: string | null; children: ReactNode }) {
  return <ShikiThemeContext value={shikiTheme}>{children}</ShikiThemeContext>;
}

/** The highlighting theme that the application has set, if any. */
export function useShikiTheme(): string | null {
  return use(ShikiThemeContext);
}
