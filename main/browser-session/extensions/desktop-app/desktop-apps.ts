/** What is known about the desktop app that an extension works with. */
export type DesktopApp = {
  name: string
  /** The name under which the app's maker registers the program that the browser starts to talk to the app. */
  host: string
  /** The first message that the extension itself sends to the host. */
  ask: unknown
  /** Appears in the answer of an app that doesn't accept this browser. */
  refusal: string
  /** The app's program files next to the host program, preferred first. Not needed on macOS, where the app is the bundle around it. */
  appBeside: readonly string[]
}

/** By extension id. */
export type DesktopApps = Readonly<Record<string, DesktopApp>>

export const DESKTOP_APPS: DesktopApps = {
  oboonakemofpalcgghocfoadofidjkkk: {
    name: 'KeePassXC',
    host: 'org.keepassxc.keepassxc_browser',
    // A key exchange for one connection. Nothing is encrypted with these keys, so they can be constant.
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
