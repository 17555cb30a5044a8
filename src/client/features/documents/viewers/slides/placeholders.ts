/**
 * Names the placeholders in a part of a presentation so that the viewer's component finds their look and place:
 * - One without a type holds a slide's body text. It would be drawn tiny and without bullets.
 * - A master's date is often number 2, like the second text of a slide, which would get the date's look and height.
 */
export const withPlaceholders = (xml: string, isMaster: boolean): string =>
  xml.replaceAll(/<(?:[\w.-]+:)?ph(?=[\s/>])[^<>]*/g, (tag) => {
    const type = /\stype="(\w+)"/.exec(tag)?.[1]
    if (!type) return tag.replace(/ph(?=[\s/]|$)/, '$& type="body"')
    return isMaster && FOOTERS.has(type) ? tag.replace(/\sidx="\d+"/, '') : tag
  })

const FOOTERS: ReadonlySet<string> = new Set(['dt', 'ftr', 'sldNum'])
