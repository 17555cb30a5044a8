import { BlobWriter, TextReader, ZipWriter } from '@zip.js/zip.js'

// The smallest files that each office program accepts as its own.

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const MAIN = 'http://schemas.openxmlformats.org'
const OFFICE = 'application/vnd.openxmlformats-officedocument'

type Link = { id: string; target: string; type: string; isOutside?: boolean }

const links = (...all: readonly Link[]) =>
  `<Relationships xmlns="${MAIN}/package/2006/relationships">${all
    .map(
      ({ id, isOutside, target, type }) =>
        `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${type}" Target="${target}"${isOutside ? ' TargetMode="External"' : ''}/>`,
    )
    .join('')}</Relationships>`

const types = (parts: Readonly<Record<string, string>>) =>
  `<Types xmlns="${MAIN}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${Object.entries(
    parts,
  )
    .map(([name, type]) => `<Override PartName="/${name}" ContentType="${OFFICE}.${type}+xml"/>`)
    .join('')}</Types>`

/** A zip archive as a `data:` address. */
export async function packageOf(members: Readonly<Record<string, string>>): Promise<string> {
  const writer = new ZipWriter(new BlobWriter('application/zip'), { useWebWorkers: false })
  for (const [name, text] of Object.entries(members)) await writer.add(name, new TextReader(text))
  return `data:application/zip;base64,${Buffer.from(await (await writer.close()).arrayBuffer()).toString('base64')}`
}

export const wordParagraph = (text: string): string => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
export const WORD_PAGE_BREAK = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>'

export const wordFile = (body: string, outside: readonly Link[] = []): Promise<string> =>
  packageOf({
    '[Content_Types].xml': types({ 'word/document.xml': 'wordprocessingml.document.main' }),
    '_rels/.rels': links({ id: 'r1', target: 'word/document.xml', type: 'officeDocument' }),
    'word/_rels/document.xml.rels': links(...outside),
    'word/document.xml': `<w:document xmlns:w="${MAIN}/wordprocessingml/2006/main" xmlns:r="${RELATIONSHIPS}" xmlns:wp="${MAIN}/drawingml/2006/wordprocessingDrawing" xmlns:a="${MAIN}/drawingml/2006/main" xmlns:pic="${MAIN}/drawingml/2006/picture"><w:body>${body}</w:body></w:document>`,
  })

/**
 * A workbook. Its sheets are given by name, each as rows of cells. A text that begins with "=" is a formula, with its saved result after an arrow. The
 * numbers of each column have the next one of `styles`, since the first one is for all other cells.
 */
export function workbook(sheets: Readonly<Record<string, readonly (readonly (number | string)[])[]>>, styles?: string): Promise<string> {
  const names = Object.keys(sheets)
  const part = (index: number) => `xl/worksheets/sheet${index + 1}.xml`
  const cell = (value: number | string, place: string) => {
    if (typeof value === 'number') return `<c r="${place}"${styles ? ` s="${' ABCDEF'.indexOf(place.charAt(0))}"` : ''}><v>${value}</v></c>`
    const [formula, result = ''] = value.split(' → ')
    if (value.startsWith('=')) return `<c r="${place}"><f>${formula.slice(1)}</f><v>${result}</v></c>`
    return `<c r="${place}" t="inlineStr"><is><t>${value}</t></is></c>`
  }
  return packageOf({
    '[Content_Types].xml': types({
      'xl/workbook.xml': 'spreadsheetml.sheet.main',
      ...Object.fromEntries(names.map((_, index) => [part(index), 'spreadsheetml.worksheet'])),
      ...(styles && { 'xl/styles.xml': 'spreadsheetml.styles' }),
    }),
    '_rels/.rels': links({ id: 'r1', target: 'xl/workbook.xml', type: 'officeDocument' }),
    'xl/_rels/workbook.xml.rels': links(
      ...names.map((_, index) => ({ id: `s${index}`, target: `/${part(index)}`, type: 'worksheet' })),
      ...(styles ? [{ id: 'styles', target: 'styles.xml', type: 'styles' }] : []),
    ),
    ...(styles && { 'xl/styles.xml': styles }),
    'xl/workbook.xml': `<workbook xmlns="${MAIN}/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}"><sheets>${names
      .map((name, index) => `<sheet name="${name}" sheetId="${index + 1}" r:id="s${index}"/>`)
      .join('')}</sheets></workbook>`,
    ...Object.fromEntries(
      Object.values(sheets).map((rows, index) => [
        part(index),
        `<worksheet xmlns="${MAIN}/spreadsheetml/2006/main"><sheetData>${rows
          .map((row, at) => `<row r="${at + 1}">${row.map((value, column) => cell(value, `${'ABCDEF'[column]}${at + 1}`)).join('')}</row>`)
          .join('')}</sheetData></worksheet>`,
      ]),
    ),
  })
}

/** A presentation with one line on each slide. */
export function presentation(lines: readonly string[]): Promise<string> {
  const slide = (index: number) => `ppt/slides/slide${index + 1}.xml`
  const names = `xmlns:p="${MAIN}/presentationml/2006/main" xmlns:a="${MAIN}/drawingml/2006/main" xmlns:r="${RELATIONSHIPS}"`
  const shape = (text: string) =>
    `<p:sp><p:nvSpPr><p:cNvPr id="2" name="Words"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="900000" y="900000"/><a:ext cx="6000000" cy="900000"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr/><a:p><a:r><a:rPr sz="2400"/><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>`
  return packageOf({
    '[Content_Types].xml': types({
      'ppt/presentation.xml': 'presentationml.presentation.main',
      ...Object.fromEntries(lines.map((_, index) => [slide(index), 'presentationml.slide'])),
    }),
    '_rels/.rels': links({ id: 'r1', target: 'ppt/presentation.xml', type: 'officeDocument' }),
    'ppt/_rels/presentation.xml.rels': links(
      ...lines.map((_, index) => ({ id: `s${index}`, target: `slides/slide${index + 1}.xml`, type: 'slide' })),
    ),
    'ppt/presentation.xml': `<p:presentation ${names}><p:sldIdLst>${lines
      .map((_, index) => `<p:sldId id="${256 + index}" r:id="s${index}"/>`)
      .join('')}</p:sldIdLst><p:sldSz cx="12192000" cy="6858000"/></p:presentation>`,
    ...Object.fromEntries(
      lines.map((text, index) => [
        slide(index),
        `<p:sld ${names}><p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${shape(text)}</p:spTree></p:cSld></p:sld>`,
      ]),
    ),
  })
}
