/** What other programs put on the clipboard as HTML, made into what it looked like there. */
export function cleanPastedHtml(html: string): string {
  if (!/mso-list|<o:p|xmlns:w=/i.test(html)) return html
  const page = new DOMParser().parseFromString(html.replace(/<!\[(?:if|endif)[^>]*\]>|<\/?o:p>/gi, ''), 'text/html')
  readWordLists(page)
  return page.body.innerHTML
}

/** Word writes a list as paragraphs that carry their depth in a style, with the bullets as text in front. */
function readWordLists(page: Document): void {
  let open: { list: HTMLElement; depth: number }[] = []
  let after: Element | null = null
  for (const line of page.querySelectorAll<HTMLElement>('p[style*="mso-list"]')) {
    const depth = Number(/mso-list:[^;]*\blevel(\d)/i.exec(line.getAttribute('style') ?? '')?.[1])
    if (!depth) continue
    const bullet = line.querySelector('[style*="mso-list:Ignore" i]') ?? line.querySelector('[style*="mso-list: Ignore" i]')
    const tag = /^\s*[\da-z]{1,4}[.)]/i.test(bullet?.textContent ?? '') ? 'ol' : 'ul'
    bullet?.remove()
    // Only paragraphs that follow each other are one list.
    if (line.previousElementSibling !== after) open = []
    while ((open.at(-1)?.depth ?? 0) > depth || (open.at(-1)?.depth === depth && open.at(-1)?.list.localName !== tag)) open.pop()
    let last = open.at(-1)
    if (!last || last.depth < depth) {
      const list = page.createElement(tag)
      const parent = last?.list.lastElementChild
      if (parent) parent.append(list)
      else line.before(list)
      last = { list, depth }
      open.push(last)
    }
    const item = page.createElement('li')
    item.append(...line.childNodes)
    last.list.append(item)
    line.remove()
    after = open[0].list
  }
}

const PROMPT = /^(?:[\w.-]+@[\w.-]+[^$%#]{0,80}[$%#]|\([\w.-]+\) \S*[$%]|[$%❯➜]|PS [A-Z]:\\[^>]*>|[A-Z]:\\[^>]*>) ?\S/
const COLUMNS = /\S {2,}\S.* {2,}\S|\S\t\S/
const DRAWN_LINES = /[\u2500-\u259F]/
// eslint-disable-next-line no-control-regex -- These are the letters that terminals colour text with.
const COLOURS = /\u001B\[[\d;?]*[a-zA-Z]|\u001B\][^\u0007]*\u0007/g

/** Text out of a terminal, whose columns and signs mean themselves; nothing for text that can be read as Markdown. */
export function terminalText(text: string): string | undefined {
  const plain = text
    .replace(COLOURS, '')
    .replace(/\r\n?/g, '\n')
    .replace(/^\n+|\s+$/g, '')
  const lines = plain.split('\n').filter((line) => line.trim())
  if (lines.length < 2 || /^\s*(?:\||```|~~~)/m.test(plain)) return undefined
  const inColumns = lines.filter((line) => COLUMNS.test(line)).length
  const isTerminal = text.includes('\u001B[') || lines.some((line) => PROMPT.test(line) || DRAWN_LINES.test(line))
  return isTerminal || inColumns * 2 > lines.length ? plain : undefined
}
