import type { OfficeParts } from '../../../../common/files/archive-member-edits.ts'
import { isNumber } from './numbers.ts'

/** The cells of each sheet, such as "B12", that hold a text which reads like a number, such as a contract number. */
export type NumberTexts = ReadonlyMap<string, ReadonlySet<string>>

const [WORKBOOK, LINKS, SHARED_TEXTS] = ['xl/workbook.xml', 'xl/_rels/workbook.xml.rels', 'xl/sharedStrings.xml']
const TEXT_CELL = /<c\b([^>]*\st="(?:s|str|inlineStr)"[^>]*)(?<!\/)>([^]*?)<\/c>/g

/** Finds them in the file, because the viewer's component tells only what a cell shows. */
export async function findNumberTexts({ names, read }: OfficeParts): Promise<NumberTexts> {
  const found = new Map<string, ReadonlySet<string>>()
  if (!names.includes(WORKBOOK) || !names.includes(LINKS)) return found
  const shared = names.includes(SHARED_TEXTS) ? await read(SHARED_TEXTS) : ''
  const texts = Array.from(shared.matchAll(/<si\b[^>]*?(?:\/>|>([^]*?)<\/si>)/g), ([, item = '']) => isNumber(textIn(item)))
  const parts = new Map(
    tagsIn(await read(LINKS), 'Relationship').map((link) => [link('Id'), `xl/${link('Target').replace(/^\/xl\//, '')}`]),
  )
  for (const sheet of tagsIn(await read(WORKBOOK), 'sheet')) {
    const part = parts.get(sheet('r:id'))
    if (!part?.endsWith('.xml') || !names.includes(part)) continue
    const cells = new Set<string>()
    for (const [, attributes = '', content = ''] of (await read(part)).matchAll(TEXT_CELL)) {
      const [, value = ''] = /<v\b[^>]*>([^<]*)<\/v>/.exec(content) ?? []
      const isLikeNumber = attributes.includes('t="s"') ? texts[Number(value)] : isNumber(value || textIn(content))
      const [, place] = /\sr="([A-Z]+\d+)"/.exec(attributes) ?? []
      if (isLikeNumber && place) cells.add(place)
    }
    found.set(sheet('name'), cells)
  }
  return found
}

const textIn = (xml: string) => Array.from(xml.matchAll(/<t\b[^>]*>([^<]*)<\/t>/g), ([, text]) => text).join('')

/** Returns how to read the attributes of each tag with this name. */
const tagsIn = (xml: string, name: string) =>
  Array.from(xml.matchAll(new RegExp(String.raw`<${name}\s[^>]*>`, 'g')), ([tag]) => (attribute: string) => {
    const [, value = ''] = new RegExp(String.raw`\s${attribute}="([^"]*)"`).exec(tag) ?? []
    return value.replace(/&(amp|lt|gt|quot|apos);/g, (_, entity: keyof typeof ENTITIES) => ENTITIES[entity])
  })
const ENTITIES = { amp: '&', apos: "'", gt: '>', lt: '<', quot: '"' }
