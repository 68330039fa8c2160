// The part of the DevTools protocol that the shell uses. A session controls one page or worker, or the browser itself.

export interface Commands {
  'Browser.close'(): void;
  'Browser.getVersion'(): { product: string };
  'Browser.grantPermissions'(params: { origin: string; permissions: string[] }): void;
  'DOM.getFileInfo'(params: { objectId: string }): { path: string };
  'Extensions.loadUnpacked'(params: { path: string }): { id: string };
  'Fetch.continueRequest'(params: { requestId: string }): void;
  'Fetch.enable'(params: { patterns: { urlPattern: string; resourceType?: 'Document' }[] }): void;
  'Fetch.failRequest'(params: { requestId: string; errorReason: 'Aborted' | 'Failed' }): void;
  'Fetch.fulfillRequest'(params: {
    /**
     * The id that `Fetch.requestPaused` reported. The request stays paused until it is continued,
     * failed or fulfilled, so a handler must end in one of these three commands.
     */
    requestId: string;
    responseCode: number;
    responseHeaders: { name: string; value: string }[];
    /** Encoded as Base64. */
    body: string;
  }): void;
  'Input.dispatchKeyEvent'(params: { type: 'rawKeyDown' | 'keyUp'; key: string; commands?: string[] }): void;
  'Inspector.enable'(): void;
  'Page.addScriptToEvaluateOnNewDocument'(params: { source: string }): void;
  'Page.enable'(): void;
  'Page.handleJavaScriptDialog'(params: { accept: boolean }): void;
  'Page.navigate'(params: { url: string }): { errorText?: string };
  'Page.reload'(): void;
  'Page.resetNavigationHistory'(): void;
  'Page.setLifecycleEventsEnabled'(params: { enabled: boolean }): void;
  'Runtime.addBinding'(params: { name: string }): void;
  'Runtime.enable'(): void;
  'Runtime.evaluate'(params: {
    expression: string;
    /**
     * If the expression gives a promise, the answer waits for it and holds the settled value.
     * `HelperExtension.call` needs this, because the extension functions are asynchronous.
     */
    awaitPromise?: boolean;
    /**
     * Sends the result itself as JSON in `value`. Without it, an object comes back only as an
     * `objectId`.
     */
    returnByValue?: boolean;
    /** Runs the expression as if a person had just clicked or typed. */
    userGesture?: boolean;
  }): { result: RemoteValue; exceptionDetails?: { text: string; exception?: { description?: string } } };
  'Runtime.getProperties'(params: { objectId: string; ownProperties: boolean }): {
    /**
     * `value` is absent for a property with a getter or setter, so check it before use.
     */
    result: { name: string; value?: RemoteValue }[];
  };
  'Runtime.runIfWaitingForDebugger'(): void;
  'Storage.setCookies'(params: {
    /**
     * `expires` counts seconds since 1970, not milliseconds as `Date.now()` does.
     */
    cookies: { name: string; value: string; url: string; httpOnly: boolean; sameSite: 'Strict'; expires: number }[];
  }): void;
  'Target.closeTarget'(params: { targetId: string }): void;
  'Target.openDevTools'(params: { targetId: string }): { targetId: string };
  'Target.setAutoAttach'(params: { autoAttach: boolean; waitForDebuggerOnStart: boolean; flatten: boolean }): void;
}

/**
 * Maps an event's name to the payload that its listeners receive. A `requestId`, `sessionId` or
 * `loaderId` is the link to later commands and events about the same thing.
 */
export interface Events {
  'Fetch.requestPaused': { requestId: string; frameId: string; request: { url: string } };
  'Inspector.targetCrashed': object;
  'Page.frameNavigated': {
    /**
     * `parentId` is absent for the page's main frame. `url` comes without the part from `#` on,
     * which is in `urlFragment`. `unreachableUrl` is set when the frame shows an error page in
     * place of that address.
     */
    frame: { parentId?: string; loaderId: string; url: string; urlFragment?: string; unreachableUrl?: string };
  };
  'Page.frameRequestedNavigation': { frameId: string };
  'Page.frameStartedNavigating': { frameId: string };
  'Page.frameStoppedLoading': { frameId: string };
  'Page.javascriptDialogOpening': { type: 'alert' | 'beforeunload' | 'confirm' | 'prompt' };
  'Page.lifecycleEvent': { frameId: string; loaderId: string; name: string };
  'Page.navigatedWithinDocument': { frameId: string; url: string };
  'Runtime.bindingCalled': { payload: string };
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo };
  'Target.detachedFromTarget': { sessionId: string };
}

/**
 * `targetId` names the page or worker itself and is what `Target.closeTarget` takes. The
 * `sessionId` beside it in `Target.attachedToTarget` names one attachment to it, so the two are
 * not interchangeable.
 */
export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  /** The id of the page that opened this one. */
  openerId?: string;
}

/**
 * A JavaScript result, held either as a copy in `value` or as a reference in `objectId`. For
 * `undefined` both are absent, which is why `HelperExtension.call` returns `undefined` for
 * functions without a result.
 */
interface RemoteValue {
  value?: unknown;
  className?: string;
  /**
   * Refers to an object that stays in the page. `Runtime.getProperties` and `DOM.getFileInfo`
   * accept it.
   */
  objectId?: string;
}
