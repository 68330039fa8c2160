/*
 * Renders the menu of a page header. The page's own entries come first, followed by one that opens
 * the given route in a new window and, where documentation is available, a link to help.
 */
import { AppWindow, ExternalLink, MoreHorizontal } from 'lucide-react';
import type { ReactNode } from 'react';
import { useHasDocs } from '@/hooks/use-services.ts';
import { t } from '@/i18n/index.ts';
import { type DocFeature, openDocs } from '@/lib/doc-links.ts';
import { openInNewWindow, type Route } from '@/lib/navigate.ts';
import { HeaderIconButton } from './header-icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from './styled-dropdown.tsx';

interface HeaderMenuProps {
  route: Route;
  /** The page's own entries. */
  children?: ReactNode;
  /**
   * The help entry needs both this value and `hasDocs`, so a page can set it without checking for
   * the documentation itself.
   */
  helpFeature?: DocFeature;
}

/** The menu behind the three dots in a page's header. */
export function HeaderMenu({ route, children, helpFeature }: HeaderMenuProps) {
  const hasDocs = useHasDocs();
  // `asChild` makes the icon button itself the trigger instead of nesting it in another button.
  // The button has no tooltip, so it needs its own `aria-label`. Each separator depends on the
  // entries next to it, which keeps a stray line from showing at either end.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <HeaderIconButton aria-label="その他の操作" icon={<MoreHorizontal className="size-4" />} />
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end">
        {children}
        {children && <StyledDropdownMenuSeparator />}
        <StyledDropdownMenuItem onClick={() => openInNewWindow(route)}>
          <AppWindow />
          {t((texts) => texts.appMenu.openInNewWindow)}
        </StyledDropdownMenuItem>
        {helpFeature && hasDocs && (
          <>
            <StyledDropdownMenuSeparator />
            <StyledDropdownMenuItem onClick={() => void openDocs(helpFeature)}>
              <ExternalLink />
              詳しく見る
            </StyledDropdownMenuItem>
          </>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
