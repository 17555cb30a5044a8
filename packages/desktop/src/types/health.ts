import type { AppWindow } from './windows.ts'

export type Health = {
  /** The browser's processes, for the figures of what the app costs. */
  processes(): Promise<BrowserProcess[]>
  graphics(): Promise<Graphics>
  /** Where the page's main thread is right now, also while it is busy; one line a call, empty when it rests. */
  stackOf(window: AppWindow): Promise<string>
}

export type BrowserProcess = {
  pid: number
  /** "browser", "renderer", "GPU" and others, as the browser names them. */
  kind: string
  /** Used since the process began. */
  cpuSeconds: number
}

export type Graphics = {
  /** Whether pages are drawn by the graphics card. */
  isAccelerated: boolean
  device: string
  driver: string
  /** The browser's state of each feature: "enabled", "disabled_software" and others. */
  features: Record<string, string>
}
