/** What is known of the desktop app that an extension works with. */
export type DesktopApp = {
  name: string
  /** By which the app's maker names the program that the browser starts to talk to the app. */
  host: string
  /** The first message that the extension itself sends there. */
  ask: unknown
  /** Stands in the answer of an app that does not take this browser. */
  refusal: string
  /** The app's program files beside the started one, the preferred first. On macOS the app is the bundle around it. */
  appBeside: readonly string[]
}

/** By the extension's id. */
export type DesktopApps = Readonly<Record<string, DesktopApp>>

export const DESKTOP_APPS: DesktopApps = {
  oboonakemofpalcgghocfoadofidjkkk: {
    name: 'KeePassXC',
    host: 'org.keepassxc.keepassxc_browser',
    // An exchange of keys for one connection. Nothing is sent with this one, so that it may be the same each time.
    ask: {
      action: 'change-public-keys',
      publicKey: Buffer.alloc(32, 9).toString('base64'),
      nonce: Buffer.alloc(24, 1).toString('base64'),
      clientID: Buffer.alloc(24, 2).toString('base64'),
    },
    refusal: '"errorCode"',
    appBeside: process.platform === 'win32' ? ['KeePassXC.exe'] : ['keepassxc'],
  },
}
