import { atom } from 'jotai';
import type { SendMessageKey } from '@zorva-agent/core';

interface InputSettings {
  autoCapitalisation: boolean;
  sendMessageKey: SendMessageKey;
  spellCheck: boolean;
}

export const inputSettingsAtom = atom<InputSettings>({
  autoCapitalisation: true,
  sendMessageKey: 'enter',
  spellCheck: false,
});

inputSettingsAtom.onMount = (set) => {
  async function load() {
    try {
      const { appBridge } = window;
      const [autoCapitalisation, sendMessageKey, spellCheck] = await Promise.all([
        appBridge.getAutoCapitalisation(),
        appBridge.getSendMessageKey(),
        appBridge.getSpellCheck(),
      ]);
      set({ autoCapitalisation, sendMessageKey, spellCheck });
    } catch (error) {
      console.error('Failed to load input settings:', error);
    }
  }
  void load();
  return window.appBridge.onSettingsChanged(() => void load());
};
