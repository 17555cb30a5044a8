// The page that draws one scene: /scene?file=<path from the root>&name=<export>&theme=light|dark
import '@tesselwick/desktop/page/trusted-types.ts'
import '../../src/client/style.css'
import { useEffect, type ComponentType } from 'react'
import { createRoot } from 'react-dom/client'

// As `bridge/bridge.ts` does it for the app's windows, before a scene loads Zod.
Object.assign(globalThis, { __zod_globalConfig: { jitless: true } })
// Scenes look the same on a computer without a network.
Object.defineProperty(navigator, 'onLine', { configurable: true, value: true })

const files = import.meta.glob<Record<string, ComponentType>>('../../src/client/**/*scenes.tsx')

const wanted = new URLSearchParams(location.search)
const file = wanted.get('file') ?? ''
const name = wanted.get('name') ?? ''
document.documentElement.classList.toggle('dark', wanted.get('theme') === 'dark')

const scenes = await files[`../../${file}`]?.()
const Scene = scenes?.[name]
if (!Scene) throw new Error(`${file} has no scene "${name}", only ${Object.keys(scenes ?? {}).join(', ')}`)

declare global {
  interface Window {
    /** Removes the scene and draws it or another one of its file for the next test. Variables in modules stay. */
    stageAgain: (name: string) => void
  }
}
/** Says that the scene is ready. Its effects run before this one. */
function Staged() {
  useEffect(() => void (document.documentElement.dataset.staged = ''), [])
  return null
}

let stage = createRoot(document.getElementById('root')!)
const draw = (Drawn: ComponentType) =>
  stage.render(
    <>
      <Drawn />
      <Staged />
    </>,
  )
draw(Scene)
window.stageAgain = (next) => {
  delete document.documentElement.dataset.staged
  stage.unmount()
  stage = createRoot(document.getElementById('root')!)
  draw(scenes![next])
}
