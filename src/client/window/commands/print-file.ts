import FORMULA_STYLES from 'katex/dist/katex.min.css?inline'
import { hostPathOfComputerFileUrl } from '../../../shared/app-files.ts'
import { folderOf, nameOf } from '../../../shared/host-path.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { isMarkdown } from '../../common/file-visuals/file-kinds.ts'
import { openFileWith } from '../../common/files/open/open-outside.ts'
import { formsOfMarkdown } from '../../common/markdown/copy/forms-of-markdown.ts'
import { formulaMarkup } from '../../common/markdown/pipeline/formula-markup.ts'
import { resolveImageSrc } from '../../features/documents/markdown-editor/insertions/resolve-image-src.ts'
import { toast } from '../../kit/ui/toast/index.ts'

/** Prints a note as it is copied, and has any other file's own program print it. */
export function printFile(path: string): void {
  const printed = isMarkdown({ filename: nameOf(path) }) ? printMarkdown(path) : openToPrint(path)
  printed.catch((cause: unknown) => toast.error(`Couldn’t print ${nameOf(path)}`, { cause, description: reasonOf(cause) }))
}

/** Only the program that shows a file outside knows how it should look on paper. */
async function openToPrint(path: string): Promise<void> {
  const { appName, launchAppPath } = await rpcClient.files.openTarget.call({ path })
  if (launchAppPath) openFileWith({ hostPath: path }, launchAppPath)
  else if ((await rpcClient.utils.openPath.call({ filepath: path })).isProgram) return void toast('Programs can’t be printed')
  void toast(`Opened in ${appName ?? 'another app'}, where you can print it`)
}

/** The margins are the page's own, because the browser would print an address there that only the app knows. */
const PAPER =
  '@page { margin: 2cm; @top-left { content: "" } @bottom-center { content: counter(page) } } body { font: 11pt/1.5 sans-serif } img { max-width: 100%; max-height: 95vh; object-fit: contain } pre { white-space: pre-wrap } th:not([align]) { text-align: start }'

async function printMarkdown(path: string): Promise<void> {
  const { content } = await rpcClient.files.read.call({ path })
  const { html } = await formsOfMarkdown(content, { formulaMarkup, pictureAt: (address) => resolveImageSrc(address, folderOf(path)) })
  const frame = document.body.appendChild(document.createElement('iframe'))
  frame.hidden = true
  const { contentDocument: paper, contentWindow: printing } = frame
  if (!paper || !printing) return
  // Markup is sanitised in this document, so only its nodes go into the other one.
  const sheet = document.createElement('main')
  sheet.innerHTML = html
  paper.head.append(Object.assign(paper.createElement('style'), { textContent: FORMULA_STYLES + PAPER }))
  paper.title = nameOf(path)
  paper.body.append(sheet)
  await Promise.all(Array.from(sheet.querySelectorAll('img'), arrived))
  if (sheet.querySelector('.katex')) await Promise.allSettled(Array.from(paper.fonts, (font) => font.load()))
  printing.addEventListener('afterprint', () => frame.remove())
  // The browser names a saved PDF after the window's address. Printing ends before the next line.
  const { href } = location
  history.replaceState(history.state, '', `/${encodeURIComponent(nameOf(path))}`)
  printing.print()
  history.replaceState(history.state, '', href)
}

/** Waits for a picture. If it can't be loaded, its words take its place. */
async function arrived(image: HTMLImageElement): Promise<void> {
  if (!image.complete)
    await new Promise((resolve) => {
      for (const event of ['load', 'error']) image.addEventListener(event, resolve)
    })
  if (!image.naturalWidth) image.replaceWith(image.alt || nameOf(hostPathOfComputerFileUrl(image.src) ?? ''))
}
