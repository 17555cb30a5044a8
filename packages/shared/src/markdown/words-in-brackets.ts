/** All elements of HTML, also those that it no longer has. */
const ELEMENTS = new Set(
  `a abbr acronym address applet area article aside audio b base basefont bdi bdo bgsound big blink blockquote body br button canvas caption
  center cite code col colgroup data datalist dd del details dfn dialog dir div dl dt em embed fieldset figcaption figure font footer form frame
  frameset h1 h2 h3 h4 h5 h6 head header hgroup hr html i iframe image img input ins kbd keygen label legend li link main map mark marquee math
  menu menuitem meta meter nav nobr noembed noframes noscript object ol optgroup option output p param picture plaintext pre progress q rb rp rt
  rtc ruby s samp script search section select slot small source span strike strong style sub summary sup svg table tbody td template textarea
  tfoot th thead time title tr track tt u ul var video wbr xmp`.split(/\s+/),
)

/** A tag that has nothing but words in it. Others are a comment, what a backslash makes plain, and the address of a link or picture. */
const TAG = /<!--[^]*?(?:-->|$)|\\[^]|\](?:\(|:)\s*<[^<>\n]*>|<([a-z][a-z\d-]*)(?:\s+[a-z_:][\w.:-]*)*\s*>/gi

/** The names of the elements that end in a text. */
export const endedIn = (text: string): ReadonlySet<string> =>
  new Set(Array.from(text.matchAll(/<\/([a-z][a-z\d-]*)/gi), ([, name]) => name.toLowerCase()))

/**
 * Where words stand in angle brackets, as in “from <Mill Lane>”. Markdown takes them for a tag, and nobody would see them. But HTML has no such
 * element, and nothing ends it in the whole text, of which this may be a part.
 */
export function wordsInBrackets(part: string, ended: ReadonlySet<string> = endedIn(part)): number[] {
  return Array.from(part.matchAll(TAG)).flatMap(({ 1: tag, index }) => {
    const name = tag?.toLowerCase()
    return name === undefined || ELEMENTS.has(name) || ended.has(name) ? [] : index
  })
}
