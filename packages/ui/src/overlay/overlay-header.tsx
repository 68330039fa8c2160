/*
 * Draws the top bar of an overlay, with badges in the middle and the copy, extra and close buttons
 * on the right. A file path takes the place of the title. It is shortened for display, but its
 * tooltip and its actions use the full path. If the platform can open or reveal files, the path is
 * a button with a menu, otherwise it is plain text. The bar keeps no state and reports clicks
 * through callbacks.
 */
import { ExternalLink, FolderOpen, type LucideIcon, X } from 'lucide-react';
import { ContextMenu } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { usePlatform } from '../context/platform.tsx';
import { cn } from '../lib/cn.ts';
import { CopyButton, IconButton } from '../ui/buttons.tsx';
import { MarkedText } from '../ui/marked-text.tsx';
import { styledMenuClasses } from '../ui/menu-classes.ts';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '../ui/styled-dropdown.tsx';

/** The kind of content that an overlay shows. */
export interface OverlayTypeBadge {
  icon: LucideIcon;
  label: string;
}

export interface OverlayHeaderProps {
  onClose: () => void;
  typeBadge?: OverlayTypeBadge;
  /** Shown in place of the title. */
  filePath?: string;
  title?: string;
  /**
   * Turns the title into a button. This has no effect if `filePath` is set, because the path then
   * replaces the title.
   */
  onTitleClick?: () => void;
  subtitle?: string;
  headerActions?: ReactNode;
  copyContent?: string;
}

const BADGE =
  'flex h-[26px] min-w-0 items-center gap-1.5 rounded-[6px] bg-background px-2.5 text-[13px] font-medium text-foreground/70 shadow-minimal';

export function OverlayHeader({
  onClose,
  typeBadge,
  filePath,
  title,
  onTitleClick,
  subtitle,
  headerActions,
  copyContent,
  className,
}: OverlayHeaderProps & { className?: string }) {
  // The two outer columns grow equally, which keeps the badges near the centre. An empty
  // `filePath` counts as missing, so the title appears instead.
  return (
    <div className={cn('flex h-[48px] shrink-0 items-center gap-3 px-3 select-none', className)}>
      <div className="min-w-[70px] flex-1" />
      <div className="flex min-w-0 items-center gap-2">
        {typeBadge && <PreviewHeaderBadge {...typeBadge} className="shrink-0" />}
        {filePath ? (
          <FilePathBadge filePath={filePath} />
        ) : (
          title &&
          (onTitleClick ? (
            <BadgeButton label={title} title={title} onClick={onTitleClick} />
          ) : (
            <PreviewHeaderBadge label={title} />
          ))
        )}
        {subtitle && <PreviewHeaderBadge label={subtitle} className="shrink-0" />}
      </div>
      <div className="flex flex-1 items-center justify-end gap-1">
        {copyContent && <CopyButton content={copyContent} title="Copy all" />}
        {headerActions}
        <IconButton title="Close (Esc)" onClick={onClose}>
          <X />
        </IconButton>
      </div>
    </div>
  );
}

/** Matches the beginning of an attachment's path, which is "attachments/", an id and "_". */
const ATTACHMENT_ID = /^attachments\/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}_/;

/**
 * Returns the name of the folder and the name of the file. For an attachment, it returns only the original name of the
 * file.
 */
export function shortenPath(path: string): string {
  // Keeps the last two parts, so "src/ui/a.ts" becomes "ui/a.ts". The attachment pattern must run
  // after this cut, because it matches only at the start of the text. A path that ends with "/"
  // stays whole, since its last part would be empty.
  return path.endsWith('/') ? path : path.split('/').slice(-2).join('/').replace(ATTACHMENT_ID, '');
}

function FilePathBadge({ filePath }: { filePath: string }) {
  const { onOpenFileExternal, onRevealInFinder } = usePlatform();
  // Keeps only the actions that the platform provides. If none is left, a menu would be empty, so
  // the badge has no button.
  const actions = [
    { label: 'Open', Icon: ExternalLink, run: onOpenFileExternal },
    { label: 'Reveal in Finder', Icon: FolderOpen, run: onRevealInFinder },
  ].filter(({ run }) => run);
  if (actions.length === 0) return <PreviewHeaderBadge label={shortenPath(filePath)} title={filePath} />;

  // Builds the same entries for both menus. The item component is a parameter, because each kind
  // of menu accepts only its own items.
  const items = (Item: typeof ContextMenu.Item | typeof StyledDropdownMenuItem) =>
    actions.map(({ label, Icon, run }) => (
      <Item key={label} className={styledMenuClasses.item} onSelect={() => run?.(filePath)}>
        <Icon />
        {label}
      </Item>
    ));
  // Both triggers use `asChild`, so their handlers end up on the one button. A normal click opens
  // the dropdown and a right click opens the context menu.
  return (
    <ContextMenu.Root>
      <DropdownMenu>
        <ContextMenu.Trigger asChild>
          <DropdownMenuTrigger asChild>
            <BadgeButton label={shortenPath(filePath)} title={filePath} />
          </DropdownMenuTrigger>
        </ContextMenu.Trigger>
        <StyledDropdownMenuContent sideOffset={6} className="z-floating-menu">
          {items(StyledDropdownMenuItem)}
        </StyledDropdownMenuContent>
      </DropdownMenu>
      <ContextMenu.Portal>
        <ContextMenu.Content className={cn(styledMenuClasses.content, 'z-floating-menu')}>
          {items(ContextMenu.Item)}
        </ContextMenu.Content>
      </ContextMenu.Portal>
    </ContextMenu.Root>
  );
}

function PreviewHeaderBadge({
  icon: Icon,
  label,
  title = label,
  className,
}: {
  icon?: LucideIcon;
  label: string;
  /**
   * Tooltip text. It falls back to the label, which may be cut off in a narrow header.
   */
  title?: string;
  className?: string;
}) {
  return (
    <span title={title} className={cn(BADGE, className)}>
      {Icon && <Icon className="size-[14px] shrink-0" />}
      <span className="truncate">
        <MarkedText text={label} />
      </span>
    </span>
  );
}

/**
 * Must pass `props` on to the button, because the menu triggers add their handlers there.
 * `className` comes last, so a caller's own classes are replaced.
 */
function BadgeButton({ label, ...props }: ComponentProps<'button'> & { label: string }) {
  return (
    <button type="button" {...props} className={cn(BADGE, 'focus-ring cursor-pointer hover:underline')}>
      <span className="truncate">
        <MarkedText text={label} />
      </span>
    </button>
  );
}
