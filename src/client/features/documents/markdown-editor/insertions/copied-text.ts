import { serializerCtx } from '@milkdown/kit/core'
import type { Ctx } from '@milkdown/kit/ctx'
import { DOMSerializer, type Fragment, type Node, type Slice } from '@milkdown/kit/prose/model'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { endedIn, wordsInBrackets } from '@tesselwick/shared/markdown/words-in-brackets.ts'
import { formsAtOnce, prepareForms } from '../../../../common/markdown/copy/forms-of-markdown.ts'
import { hostPathOfHref } from '../../../../common/links/targets/open-target.ts'
import { markFigures } from '../../../../kit/tools/cell-figures.ts'
import { LINED_TABLE } from '../../../../kit/tools/clipboard-forms.ts'
import type { EditorHost } from '../editor-part.ts'
import { takeNotesAlong } from './footnotes.ts'

/** What is copied of a document arrives as it reads: in plain fields without the marks of the file, and elsewhere with its pictures. */
export function copiedText(ctx: Ctx, host: EditorHost) {
  const { keepsLineBreaks } = host
  void prepareForms()
  const textOf = (content: Fragment): string => {
    // Selected cells are copied without their table.
    if (content.firstChild?.type.spec.tableRole === 'row') return content.content.map(textOfRow).join('\n')
    // Words of a single item, quote or cell are copied without it.
    const copied = loneTextblock(content) ?? content
    const doc = content.firstChild?.type.schema.topNodeType.createAndFill(undefined, copied)
    return doc ? formsAtOnce(ctx.get(serializerCtx)(doc), keepsLineBreaks).text : content.textBetween(0, content.size, '\n\n')
  }
  const textOfRow = ({ children }: Node) => children.map((cell) => textOf(cell.content).replace(/\s*\n\s*|\t/g, ' ')).join('\t')
  return {
    clipboardSerializer: new CopySerializer(ctx, host),
    clipboardTextSerializer: ({ content }: Slice): string => textOf(content),
  }
}

function loneTextblock({ childCount, firstChild }: Fragment): Node | undefined {
  if (childCount !== 1 || !firstChild) return undefined
  return firstChild.isTextblock ? firstChild : loneTextblock(firstChild.content)
}

/** Writes HTML that others can show. `readCopied` undoes it. */
class CopySerializer extends DOMSerializer {
  readonly #ctx: Ctx
  readonly #host: EditorHost

  constructor(ctx: Ctx, host: EditorHost) {
    super({}, {})
    this.#ctx = ctx
    this.#host = host
  }

  override serializeFragment(...[fragment, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const schema = fragment.firstChild?.type.schema
    const copied = schema ? DOMSerializer.fromSchema(schema).serializeFragment(fragment, options, target) : new DocumentFragment()
    for (const image of copied.querySelectorAll('img')) {
      const written = image.getAttribute('src') ?? ''
      const address = this.#host.resolveSrc(written)
      if (address && address !== written) Object.assign(image, { src: address }).dataset.written = written
    }
    drawTags(copied)
    takeNotesAlong(this.#ctx, copied)
    for (const task of copied.querySelectorAll<HTMLElement>('li[data-item-type="task"]')) {
      const box = Object.assign(document.createElement('span'), { textContent: task.dataset.checked === 'true' ? '☑ ' : '☐ ' })
      box.dataset.drawn = 'box'
      task.querySelector('p')?.prepend(box)
      task.style.listStyleType = 'none'
    }
    for (const table of copied.querySelectorAll('table'))
      for (const [name, value] of Object.entries(LINED_TABLE)) table.setAttribute(name, String(value))
    markFigures(copied)
    // Other programs keep a distance around each paragraph, even in a cell or an item.
    for (const words of copied.querySelectorAll(':is(td, th, li) > p:only-of-type')) words.replaceWith(...words.childNodes)
    return copied
  }
}

/** The document's own HTML, which it keeps as its source, works in the copy, too. Words in angle brackets stay words. */
function drawTags(copied: ParentNode): void {
  const tags = Array.from(copied.querySelectorAll<HTMLElement>('[data-type="html"]'))
  const ended = endedIn(tags.map(({ dataset }) => dataset.value).join(' '))
  const drawn = new Map<string, string>()
  for (const tag of tags) {
    const { value = '' } = tag.dataset
    if (wordsInBrackets(value).length) {
      if (!wordsInBrackets(value, ended).length) tag.textContent = ''
      continue
    }
    if (!drawn.has(value)) drawn.set(value, formsAtOnce(value, false).html)
    // Blocks such as a table would end a paragraph, and be read a second time behind it.
    const line = tag.parentElement
    if (line?.matches('p') && line.childNodes.length === 1) {
      const holder = document.createElement('div')
      line.replaceWith(holder)
      holder.append(tag)
    }
    tag.innerHTML = drawn.get(value) ?? ''
    const element = tag.firstElementChild as HTMLElement | null
    const after = Array.from(tag.parentNode?.childNodes ?? [])
    after.splice(0, after.indexOf(tag) + 1)
    const end = after.findIndex((node) => node instanceof HTMLElement && node.dataset.value === `</${element?.localName}>`)
    if (!element || end < 0) continue
    element.dataset.drawn = 'tag'
    element.append(...after.slice(0, end))
    // What is within the tag itself isn't read when the document gets its copy back.
    tag.after(element)
  }
}

/**
 * Reads copied HTML for a document in `folder`. Pictures keep their address if it leads to the same file from there. The window's sanitiser
 * removes the addresses of others' files, so these go to the parser in `data-file`.
 */
export function readCopied(html: string, folder: string): string {
  if (!/\sdata-(?:drawn|file|written)=|\ssrc\s*=\s*["']?file:/i.test(html)) return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const box of body.querySelectorAll('[data-drawn="box"]')) box.remove()
  for (const tag of body.querySelectorAll('[data-drawn="tag"]')) tag.replaceWith(...tag.childNodes)
  for (const image of body.querySelectorAll<HTMLImageElement>('img[data-file], img[src^="file:" i]')) {
    const { file = image.getAttribute('src') ?? '', written } = image.dataset
    const isSame = written !== undefined && hostPathOfHref(written, folder) === hostPathOfFileUrl(file)
    image.setAttribute('src', isSame ? written : 'data:,')
    if (isSame) delete image.dataset.file
    else image.dataset.file = file
  }
  return body.innerHTML
}
