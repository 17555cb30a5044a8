import FORMULA_STYLES from 'katex/dist/katex.min.css?inline'
import { hostPathOfComputerFileUrl } from '../../../shared/app-files.ts'
import { nameOf } from '../../../shared/host-path.ts'

/** In centimetres, on both kinds of paper that printers hold. Tables that need more are made smaller, as paper can't be scrolled. */
const TEXT_WIDTH = 17

/** The margins are the page's own, because the browser would print an address there that only the app knows. */
const PAPER = `
  @page { margin: 2cm; @top-left { content: "" } @bottom-center { content: counter(page) } }
  body { margin: 0; font: 11pt/1.5 sans-serif; overflow-wrap: break-word }
  /* The outer lines of a table stand half outside it. */
  main { margin: 0 1px }
  h1, h2, h3, h4, h5, h6 { break-after: avoid }
  /* As on the screen, each block is aligned by the direction of its own text, and list items stay next to their markers. */
  p, li, h1, h2, h3, h4, h5, h6, th, td, pre { unicode-bidi: plaintext }
  li { text-align: -webkit-match-parent }
  img { max-width: 100%; max-height: 95vh; object-fit: contain }
  pre { white-space: pre-wrap }
  blockquote { margin-inline: 0; padding-inline-start: 1em; border-inline-start: 2px solid #999 }
  table { width: 100%; margin: 1em 0; border: none; border-collapse: collapse; font: inherit }
  tr { break-inside: avoid }
  th, td { height: 8mm; box-sizing: border-box; padding: 1mm 2mm; border: 1px solid #777 }
  th:not([align]) { text-align: start }
  td a { overflow-wrap: anywhere }
`

/** Prints copied HTML. A PDF that is saved instead has the sheet's name. */
export async function printSheet(name: string, html: string): Promise<void> {
  const frame = document.createElement('iframe')
  frame.inert = true
  // It has to be laid out, but not seen.
  frame.style.cssText = `position: fixed; left: -100vw; visibility: hidden; width: ${TEXT_WIDTH}cm; border: none`
  document.body.append(frame)
  const { contentDocument: paper, contentWindow: printing } = frame
  if (!paper || !printing) return
  // Markup is sanitised in this document, so only its nodes go into the other one.
  const sheet = document.createElement('main')
  sheet.innerHTML = html
  for (const block of sheet.querySelectorAll<HTMLElement>('ul, ol, blockquote, table')) block.dir ||= 'auto'
  paper.head.append(Object.assign(paper.createElement('style'), { textContent: FORMULA_STYLES + PAPER }))
  paper.body.append(sheet)
  await Promise.all(Array.from(sheet.querySelectorAll('img'), arrived))
  if (sheet.querySelector('.katex')) await Promise.allSettled(Array.from(paper.fonts, (font) => font.load()))
  sheet.querySelectorAll('table').forEach(fitToPaper)
  printing.addEventListener('afterprint', () => frame.remove())
  // The browser names a saved PDF after the window's address and title. Printing ends before the next line.
  const [{ href }, { title }] = [location, document]
  history.replaceState(history.state, '', `/${encodeURIComponent(name)}`)
  document.title = name
  printing.print()
  document.title = title
  history.replaceState(history.state, '', href)
}

function fitToPaper(table: HTMLElement): void {
  const room = parseFloat(getComputedStyle(table.parentElement ?? table).width)
  // Lines don't get thinner with the rest, so one step may not be enough.
  for (let zoom = 1; zoom > 0.1; table.style.zoom = String(zoom)) {
    const { width } = table.getBoundingClientRect()
    if (width < room + 1) return
    zoom *= Math.min(room / width, 0.98)
  }
}

/** Waits for a picture. If it can't be loaded, its words take its place. */
async function arrived(image: HTMLImageElement): Promise<void> {
  if (!image.complete)
    await new Promise((resolve) => {
      for (const event of ['load', 'error']) image.addEventListener(event, resolve)
    })
  if (!image.naturalWidth) image.replaceWith(image.alt || nameOf(hostPathOfComputerFileUrl(image.src) ?? ''))
}
