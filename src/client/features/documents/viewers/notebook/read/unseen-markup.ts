/**
 * Elements that are removed from an output's markup with everything in them: those that run or load something, and those that say that it
 * can't run.
 */
export const DROPPED_TAGS: ReadonlySet<string> = new Set(
  'applet audio button canvas datalist embed frame frameset iframe input link map math meta noembed noframes noscript object script select style template textarea title video'.split(
    ' ',
  ),
)

/**
 * Whether markup shows anything once those elements are removed. It scans the text in a single pass, so it sometimes returns true for
 * markup that shows nothing.
 */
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
