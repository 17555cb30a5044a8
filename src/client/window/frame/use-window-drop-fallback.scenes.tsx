/*
 * Sets up a page that records what the window opens, beside a reply box that cancels drags itself.
 */
import { trackSelfFileDrag } from '../../common/files/drag/own-drag.ts'

const dropped: unknown[] = []
declare global {
  interface Window {
    windowDrops: { carry: () => void; dropped: unknown[] }
  }
}
window.windowDrops = { carry: () => trackSelfFileDrag(['/a']), dropped }
Object.assign(globalThis, { api: { getFilePath: async ({ name }: File) => (name === 'made here' ? '' : `/home/${name}`) } })
/**
 * Imported only once the fake `api` is in place. A static import would run before this module's
 * own lines.
 */
const { useWindowDropFallback } = await import('./use-window-drop-fallback.ts')

export function Around() {
  useWindowDropFallback((item) => dropped.push(item))
  return (
    <div className="h-40">
      <p>Anywhere</p>
      <div onDragOver={(event) => event.preventDefault()} onDrop={(event) => event.preventDefault()}>
        Reply box
      </div>
    </div>
  )
}
