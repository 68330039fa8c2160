/*
 * Lists the settings pages so that the person can move between them. The order and texts come from
 * the shared page list, and the icon is looked up by page id. The selection belongs to the parent:
 * a click only reports the id, and the highlight follows when the new `selectedSubpage` comes
 * back.
 */
import { AppWindow } from 'lucide-react';
import { SETTINGS_ICONS } from '@/components/icons/settings-icons.tsx';
import { ListRow, ListRowTitle } from '@/components/ui/list-row.tsx';
import { useMenuComponents } from '@/components/ui/menu-context.tsx';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { t } from '@/i18n/index.ts';
import { openInNewWindow, routes } from '@/lib/navigate.ts';
import { SETTINGS_PAGES, type SettingsSubpage } from '../../../shared/settings-pages.ts';

interface SettingsNavigatorProps {
  selectedSubpage: SettingsSubpage;
  onSelectSubpage: (subpage: SettingsSubpage) => void;
}

export function SettingsNavigator({ selectedSubpage, onSelectSubpage }: SettingsNavigatorProps) {
  return (
    <ScrollArea className="min-h-0 flex-1">
      {SETTINGS_PAGES.map(({ id, label, description }, index) => {
        // The capital letter matters, as JSX would take a lower-case name for an HTML element.
        const Icon = SETTINGS_ICONS[id];
        return (
          <ListRow
            key={id}
            avatar={<Icon className="size-4 text-foreground/60 group-data-selected/row:text-foreground" />}
            isFirst={index === 0}
            isSelected={id === selectedSubpage}
            menu={<RowMenu subpage={id} />}
            buttonProps={{ className: 'gap-0.5', onClick: () => onSelectSubpage(id) }}
          >
            <ListRowTitle>{label}</ListRowTitle>
            <span className="w-full truncate text-xs text-muted-foreground">{description}</span>
          </ListRow>
        );
      })}
    </ScrollArea>
  );
}

/**
 * A component of its own because the hook reads the menu components from context. It has to run
 * where the menu is rendered; called in SettingsNavigator, it would see the context outside the
 * row.
 */
function RowMenu({ subpage }: { subpage: SettingsSubpage }) {
  const { MenuItem } = useMenuComponents();
  return (
    <MenuItem onClick={() => openInNewWindow(routes.view.settings(subpage))}>
      <AppWindow />
      {t((texts) => texts.appMenu.openInNewWindow)}
    </MenuItem>
  );
}
