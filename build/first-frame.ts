import path from 'node:path'
import { runnerImport, type Plugin } from 'vite'

const SOURCE = path.resolve(import.meta.dirname, '../src/client/window/frame/first-frame.tsx')
const PLACE = '<!--first-frame-->'

/** Writes the window's frame into its page, so that the browser draws it while the scripts are still loading. */
export const firstFrame: Plugin = {
  name: 'first-frame',
  apply: 'build',
  async transformIndexHtml(html) {
    if (!html.includes(PLACE)) throw new Error('The page has no place for its first frame')
    const { module } = await runnerImport<{ firstFrame: string }>(SOURCE, { configFile: false, logLevel: 'warn' })
    return html.replace(PLACE, module.firstFrame)
  },
}
