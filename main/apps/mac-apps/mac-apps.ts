import { getWorkspaceConfig } from '../../base/workspace-config.ts'

/** One of the Mac's own apps, with the server by which the agent works in it. */
export type MacApp = {
  /** What it is for, at the head of its guide. */
  about: string
  bundleId: string
  name: string
  /** The word by which its server is started. */
  server: string
  /** What its tools need: the app's helper program, or scripts that drive it. */
  through: 'helper' | 'script'
  tools: readonly MacAppTool[]
}
export type MacAppTool = {
  name: string
  description: string
  args: readonly { name: string; optional: boolean }[]
  /** The arguments that name files. */
  files: readonly string[]
}

let shipped: readonly MacApp[] = []

/** Given once by whoever brings the servers. */
export function installMacApps(apps: readonly MacApp[]): void {
  shipped = apps
}

/** The Mac app that a server of this build belongs to, on whatever computer. */
export const macAppOfServer = (server: string): MacApp | undefined => shipped.find((app) => app.server === server)

/** The Mac app, where this computer and this build can work in it. */
export function bundledMacAppHere(bundleId: string, platform: string = process.platform): MacApp | undefined {
  if (platform !== 'darwin') return undefined
  const { macAppsServer, macHelperBinPath } = getWorkspaceConfig()
  const app = macAppsServer && shipped.find((each) => each.bundleId === bundleId)
  return app?.through === 'helper' && macHelperBinPath === undefined ? undefined : app
}
