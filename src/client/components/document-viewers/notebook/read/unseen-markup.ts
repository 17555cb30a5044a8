/** Elements of an output's markup that go with everything in them: what runs, what loads, and what says that it can't. */
export const DROPPED_TAGS: ReadonlySet<string> = new Set(
  'applet audio button canvas datalist embed frame frameset iframe input link map math meta noembed noframes noscript object script select style template textarea title video'.split(
    ' ',
  ),
)

/** Whether markup leaves anything to see without those. It looks at the text alone, in one pass, and may say yes too often. */
export function showsAnything(html: string): boolean {
  let dropped: string | undefined
  for (const [, slash, name, words] of html.matchAll(/<(\/?)([a-z][a-z\d]*)[^<>]*>?|<![^<>]*>?|([^\s<]+)/gi)) {
    const tag = name?.toLowerCase()
    if (dropped) {
      if (slash && tag === dropped) dropped = undefined
    } else if (words || tag === 'img' || tag === 'svg') return true
    else if (tag && !slash && DROPPED_TAGS.has(tag)) dropped = VOID.has(tag) ? undefined : tag
  }
  return false
}
const VOID = new Set(['embed', 'frame', 'input', 'link', 'meta'])
