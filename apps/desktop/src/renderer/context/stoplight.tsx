import { createContext, use } from 'react';

/** True where a panel reaches the window's left edge, and its header leaves room for the window buttons of macOS. */
export const StoplightProvider = createContext(false);

export const useCompensateForStoplight = () => use(StoplightProvider);
