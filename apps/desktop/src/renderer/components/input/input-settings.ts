/*
 * Reads three settings of the message field through window.appBridge and offers them as one atom,
 * which holds the initial values below until a load delivers others.
 */
import type { Settings } from '@zorva-agent/core';
import { applicationAtom, createResource } from '@/atoms/resource.ts';

/** How the message field behaves. */
const inputSettings = createResource<Pick<Settings, 'autoCapitalisation' | 'sendMessageKey' | 'spellCheck'>>({
  name: 'input settings',
  keyAtom: applicationAtom,
  initial: { autoCapitalisation: true, sendMessageKey: 'enter', spellCheck: false },
  async load() {
    const { appBridge } = window;
    // The three calls run in parallel. If one rejects, the whole load rejects, so no partial
    // object is returned.
    const [autoCapitalisation, sendMessageKey, spellCheck] = await Promise.all([
      appBridge.getAutoCapitalisation(),
      appBridge.getSendMessageKey(),
      appBridge.getSpellCheck(),
    ]);
    return { autoCapitalisation, sendMessageKey, spellCheck };
  },
  subscribe: (reload) => window.appBridge.onSettingsChanged(reload),
});

export const inputSettingsAtom = inputSettings.valueAtom;
