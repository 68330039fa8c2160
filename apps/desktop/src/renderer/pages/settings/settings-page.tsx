/*
 * Picks the content for a settings subpage and puts it into a common frame with a header, a scroll
 * area and a centred column. A table maps each subpage id to its title, its component and its
 * header options. The page components take no props, so each one fetches its own data.
 */
import type { ComponentType } from 'react';
import { HeaderMenu } from '@/components/ui/header-menu.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { t } from '@/i18n/index.ts';
import type { DocFeature } from '@/lib/doc-links.ts';
import { routes } from '@/lib/navigate.ts';
import { getSettingsPage, type SettingsSubpage } from '../../../shared/settings-pages.ts';
import { AiSettingsPage } from './ai/ai-settings-page.tsx';
import { AppSettingsPage } from './app-settings-page.tsx';
import { AppearanceSettingsPage } from './appearance-settings-page.tsx';
import { InputSettingsPage } from './input-settings-page.tsx';
import { LabelsSettingsPage } from './labels-settings-page.tsx';
import { PermissionsSettingsPage } from './permissions-settings-page.tsx';
import { PreferencesPage } from './preferences-page.tsx';
import { ShortcutsPage } from './shortcuts-page.tsx';
import { WorkspaceSettingsPage } from './workspace-settings-page.tsx';

interface PageEntry {
  title: string;
  Sections: ComponentType;
  /**
   * Passed on to the header menu, and left out for pages that name no help topic.
   */
  helpFeature?: DocFeature;
  /**
   * Can only be `false`, because leaving it out already means that the page has a menu.
   */
  hasMenu?: false;
}

/**
 * The record type makes the compiler ask for an entry whenever a subpage id is added. Translated
 * titles are read once, when this module loads.
 */
const PAGES: Record<SettingsSubpage, PageEntry> = {
  app: { title: 'アプリ', Sections: AppSettingsPage, helpFeature: 'app-settings' },
  ai: { title: 'AI', Sections: AiSettingsPage },
  appearance: { title: t((texts) => texts.appearance.title), Sections: AppearanceSettingsPage, helpFeature: 'themes' },
  input: { title: '入力', Sections: InputSettingsPage },
  workspace: { title: 'ワークスペース設定', Sections: WorkspaceSettingsPage, helpFeature: 'workspaces' },
  permissions: { title: '権限', Sections: PermissionsSettingsPage, helpFeature: 'permissions' },
  labels: { title: 'ラベル', Sections: LabelsSettingsPage },
  shortcuts: { title: t((texts) => texts.shortcuts.title), Sections: ShortcutsPage, hasMenu: false },
  preferences: { title: '個人設定', Sections: PreferencesPage, helpFeature: 'preferences' },
};

/** The frame of every settings page. */
export function SettingsPage({ subpage }: { subpage: SettingsSubpage }) {
  const { title, Sections, helpFeature, hasMenu = true } = PAGES[subpage];
  // The key on the scrolling element makes React build a new one for each subpage. Without it, the
  // element would be reused and a page could open at the scroll position of the one before.
  return (
    <>
      <PanelHeader
        title={title}
        actions={hasMenu && <HeaderMenu route={routes.view.settings(subpage)} helpFeature={helpFeature} />}
      />
      <div
        key={subpage}
        className="min-h-0 flex-1 scroll-py-8 overflow-y-auto mask-fade-y [scrollbar-gutter:stable_both-edges]"
      >
        <div className="relative mx-auto flex max-w-3xl flex-col gap-8 px-4 pt-6 pb-10 [text-wrap-style:pretty]">
          {/* A second-level heading for screen readers. The title has the first level and the sections have the
              third, so the second level would be missing. */}
          <h2 className="sr-only">{getSettingsPage(subpage).description}</h2>
          <Sections />
        </div>
      </div>
    </>
  );
}
