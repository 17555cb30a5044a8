import path from 'node:path'
import { readFile } from '../../base/files/own-data.ts'
import { logger } from '../../base/logger.ts'

const STYLES_HOST = 'fonts.googleapis.com'
const FONTS_HOST = 'fonts.gstatic.com'
/** The hosts from which pages made with the page skill load files. */
export const PAGE_HOSTS = [STYLES_HOST, FONTS_HOST] as const
const FONTS = `https://${STYLES_HOST}/css2?family=Inter:wght@400..700&family=Source+Serif+4:wght@400..700&display=swap`

/** The fonts, styles and script that the page skill puts into a page's head; empty if they can't be read. */
export async function foundationBlock(registryDir: string): Promise<string> {
  const folder = path.join(registryDir, 'skills/tesselwick-page/lib')
  try {
    const [css, js] = await Promise.all(['foundation.css', 'foundation.js'].map((name) => readFile(path.join(folder, name), 'utf8')))
    return [
      `<link rel="preconnect" href="https://${STYLES_HOST}"><link rel="preconnect" href="https://${FONTS_HOST}" crossorigin>`,
      `<link rel="stylesheet" href="${FONTS}">`,
      `<style>\n${css}\n</style>`,
      `<script>\n${js}\n</script>`,
    ].join('\n')
  } catch (error) {
    logger.warn(`Could not read the page skill's foundation: ${String(error)}`)
    return ''
  }
}
