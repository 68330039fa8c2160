import { App } from './App.tsx';
import { mount } from './mount.tsx';

window.appBridge.onCloseRequested(() => {
  const topDialog = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1);
  if (topDialog) topDialog.close();
  else void window.appBridge.confirmCloseWindow();
});

mount(<App />);
