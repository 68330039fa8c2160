import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtom } from 'jotai';
import { isRightSidebarOpenAtom } from '@/atoms/layout.ts';
import { PanelRightRounded } from '../icons/panel-right-rounded.tsx';
import { HeaderIconButton } from './header-icon-button.tsx';

/**
 * The button that opens the right sidebar, in the header of a session's page. It is hidden while the sidebar is open,
 * because the sidebar has a button for closing.
 */
export function RightSidebarButton() {
  const [isOpen, setOpen] = useAtom(isRightSidebarOpenAtom);
  return (
    <div inert={isOpen} className={cn('flex shrink-0 transition-opacity duration-150', isOpen && 'opacity-0')}>
      <HeaderIconButton
        icon={<PanelRightRounded className="size-[18px]" />}
        tooltip="サイドバーを開く"
        onClick={() => setOpen(true)}
      />
    </div>
  );
}
