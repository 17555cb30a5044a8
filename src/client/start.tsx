import { createRoot, type Root } from 'react-dom/client'
import { AppWindow } from './components/window/app-window.tsx'
import { reportClosedRPCPort } from './lib/report-closed-port.ts'

declare global {
  /** Survives a reload of modules while developing, so that the page keeps one root. */
  var __ostrelRoot: Root | undefined
}

/** Mounts the window's interface. */
export function start(): void {
  const element = document.getElementById('root')
  if (!element) return
  globalThis.__ostrelRoot ??= createRoot(element)
  globalThis.__ostrelRoot.render(<AppWindow />)
  void reportClosedRPCPort()
}
