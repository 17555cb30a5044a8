import type { AppWindow } from './windows.ts'

export type Health = {
  /** The browser's processes, for the figures of what the app costs. */
  processes(): Promise<BrowserProcess[]>
  graphics(): Promise<Graphics>
  /** The process that draws the window's page. */
  processOf(window: AppWindow): Promise<number | undefined>
  /** Where the page's main thread is right now, also while it is busy; one line a call, empty when it rests. */
  stackOf(window: AppWindow): Promise<string>
}

type BrowserProcess = {
  pid: number
  /** "browser", "renderer", "GPU" and others, as the browser names them. */
  kind: string
  /** Used since the process began. */
  cpuSeconds: number
}

/** How a page's process came to its end: "crashed", "killed", "oom" and others, as the browser names them. */
export type PageEnd = { reason: string; exitCode: number }

/** The numbers are those of the bus, 0 where there is no card. */
export type GraphicsDevice = { vendorId: number; deviceId: number; vendor: string; device: string }

export type Graphics = {
  /** Whether pages are drawn by the graphics card. */
  isAccelerated: boolean
  /** The one that draws comes first. */
  devices: GraphicsDevice[]
  /** As the driver names what it draws with; empty where it does not say. */
  renderer: string
  /** The browser's state of each feature: "enabled", "disabled_software" and others. */
  features: Record<string, string>
}
