import { createContext, use } from 'react';

/** True for a panel at the left edge of the window. Its header leaves room for the window buttons of macOS. */
export const StoplightProvider = createContext(false);

export const useCompensateForStoplight = () => use(StoplightProvider);
