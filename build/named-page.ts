import { createHash } from 'node:crypto'
import { renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Plugin, Rolldown } from 'vite'
import { bundleScript } from './classic-scripts.ts'

const PAGE = 'index.html'

/**
 * Names the window's page, and the script that runs before it, after their content, like all other files of the window. An app that is open
 * during a later build still has its own. `start.json` tells an app that starts which ones are the newest.
 */
export function namedPage(firstScript: string): Plugin {
  const newest = { page: '', firstScript: '' }
  return {
    name: 'named-page',
    apply: 'build',
    enforce: 'post',
    generateBundle: {
      order: 'post',
      async handler(_options, bundle) {
        const page = bundle[PAGE] as Rolldown.OutputAsset
        const emit = (name: string, source: string | Uint8Array) => {
          const fileName = name.replace('.', `-${createHash('sha256').update(source).digest('base64url').slice(0, 8)}.`)
          this.emitFile({ type: 'asset', fileName, source })
          return fileName
        }
        newest.page = emit(PAGE, page.source)
        newest.firstScript = emit(
          `${path.parse(firstScript).name}.js`,
          await bundleScript(path.resolve(import.meta.dirname, '..', firstScript)),
        )
        delete bundle[PAGE]
      },
    },
    // Only once all files are there, and at once.
    writeBundle({ dir = '' }) {
      const file = path.join(dir, 'start.json')
      writeFileSync(`${file}.new`, JSON.stringify(newest))
      renameSync(`${file}.new`, file)
    },
  }
}
