type Refused = { methods: readonly string[]; text: string }

/** Commands that reach beyond an agent's page, by the `agent-browser` subcommand that needs them. Those subcommands are refused as well. */
export const REFUSED_WORK: Readonly<Record<string, Refused>> = {
  clipboard: {
    methods: ['Browser.grantPermissions', 'Browser.resetPermissions', 'Browser.setPermission'],
    text: 'What pages may do is the user’s to allow. Ask them to allow it in the page.',
  },
  state: {
    methods: ['Network.getAllCookies', 'Storage.clearCookies', 'Storage.getCookies', 'Storage.setCookies'],
    text: 'The browser keeps cookies and sign-ins by itself. `agent-browser cookies` shows those of this page.',
  },
  trace: {
    methods: ['Tracing.end', 'Tracing.start'],
    text: 'A recording of the browser would hold the user’s other pages too. `agent-browser vitals` measures this one.',
  },
  window: {
    methods: ['Browser.close', 'Browser.setWindowBounds', 'Page.close', 'Page.crash'],
    text: 'The windows are the user’s. Close the tab with `agent-browser tab close`.',
  },
}
const OF_EVERYBODY: Refused = {
  methods: ['Network.clearBrowserCache', 'Security.setIgnoreCertificateErrors'],
  text: 'That would change the user’s own browsing too. `agent-browser reload` loads this page anew.',
}

/** The message for the agent, by method. These methods are never sent to a page. */
export const MAIN_REFUSALS = new Map(
  [...Object.values(REFUSED_WORK), OF_EVERYBODY].flatMap(({ methods, text }) => methods.map((method) => [method, text] as const)),
)
