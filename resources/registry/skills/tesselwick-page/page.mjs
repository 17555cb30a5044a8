// Writes the typefaces, styles and script in `lib` into the head of pages, in the place of earlier ones.
//
//     node page.mjs report.html
import { readFileSync, writeFileSync } from 'node:fs'

const lib = (name) => readFileSync(new URL(`lib/${name}`, import.meta.url), 'utf8')
/**
 * Begins the block and also marks where an earlier one starts, so pages written with another value
 * here are not recognised and get a second block.
 */
const START = '<link rel="preconnect" href="https://fonts.googleapis.com">'
const FOUNDATION = [
  `${START}<link rel="preconnect" href="https://fonts.gstatic.com" crossorigin>`,
  '<link rel="stylesheet" href="https://fonts.googleapis.com/css2?family=Inter:wght@400..700&family=Source+Serif+4:wght@400..700&display=swap">',
  `<style>\n${lib('foundation.css')}\n</style>`,
  `<script>\n${lib('foundation.js')}\n</script>`,
].join('\n')

function withFoundation(page) {
  const start = page.indexOf(START)
  // The script in `lib` has to keep opening with this comment, or the earlier block is not found.
  // The cut then ends at the first `</script>` after it.
  const scriptStart = page.indexOf('<script>\n// On paper', start)
  const end = page.indexOf('</script>', scriptStart) + '</script>'.length
  if (start >= 0 && scriptStart >= 0) return page.slice(0, start) + FOUNDATION + page.slice(end)
  // A page without an earlier block gets it right after its head tag, or else after the marker
  // comment.
  const top = /<head(?:\s[^>]*)?>/i.exec(page) ?? /<!--\s*tesselwick-page\s*-->/.exec(page)
  if (!top) throw new Error('it has no <head> to write into')
  const at = top.index + top[0].length
  return `${page.slice(0, at)}\n${FOUNDATION}${page.slice(at)}`
}

const files = process.argv.slice(2)
if (!files.length) {
  console.error('Usage: node page.mjs <page.html> …')
  process.exitCode = 2
}
// A page that fails is reported and the rest are still written, but the exit code becomes 1.
for (const file of files) {
  try {
    writeFileSync(file, withFoundation(readFileSync(file, 'utf8')))
    console.log(`✓ ${file}`)
  } catch (error) {
    console.error(`${file}: ${error.message}`)
    process.exitCode = 1
  }
}
