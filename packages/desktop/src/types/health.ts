import type { AppWindow } from './windows.ts'

export type Health = {
  /** The browser's processes, to measure what the app costs. */
  processes(): Promise<BrowserProcess[]>
  graphics(): Promise<Graphics>
  /** The process that draws the window's page. */
  processOf(window: AppWindow): Promise<number | undefined>
  /** The current stack of the page's main thread, even while it is busy. One line for each call; empty if the page is idle. */
  stackOf(window: AppWindow): Promise<string>
}

type BrowserProcess = {
  pid: number
  /** "browser", "renderer", "GPU" and others, as the browser names them. */
  kind: string
  /** The processor time used since the process began. */
  cpuSeconds: number
}

/** How a page's process ended: "crashed", "killed", "oom" and others, as the browser names them. */
export type PageEnd = { reason: string; exitCode: number }

/** The numbers that identify the graphics card on its bus, 0 if there is none. */
export type GraphicsDevice = { vendorId: number; deviceId: number; vendor: string; device: string }

export type Graphics = {
  /** Whether the graphics card draws the pages. */
  isAccelerated: boolean
  /** The card that draws comes first. */
  devices: GraphicsDevice[]
  /** The driver's name for what it draws with. Empty if it doesn't say. */
  renderer: string
  /** The browser's state of each feature: "enabled", "disabled_software" and others. */
  features: Record<string, string>
}
