/*
 * Builds small Excel files for tests and takes archives apart again. The parts of a workbook are
 * first put together as a record from path to content, which is then zipped in the order of its
 * keys. Sheet names, contents and shared strings go into the XML as given, so callers have to
 * escape them: a sheet R&D is passed as `R&amp;D`. Reading back gives each part as a string that
 * can be compared byte by byte.
 */
import { Uint8ArrayReader, Uint8ArrayWriter, ZipReader, ZipWriter } from '@zip.js/zip.js'

const MAIN = 'http://schemas.openxmlformats.org'
const RELATIONSHIPS = `${MAIN}/officeDocument/2006/relationships`
export const SHEET_OPENS = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n<worksheet xmlns="${MAIN}/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}">`

/**
 * Ids count from rId1 in the given order. The workbook part refers to its sheets by the same
 * count, so sheets have to come first in its list.
 */
const relationships = (all: readonly { type: string; target: string }[]) =>
  `<Relationships xmlns="${MAIN}/package/2006/relationships">${all
    .map(({ target, type }, index) => `<Relationship Id="rId${index + 1}" Type="${type}" Target="${target}"/>`)
    .join('')}</Relationships>`

type WorkbookParts = {
  /** The content of each sheet's element, by name. */
  sheets: Readonly<Record<string, string>>
  /**
   * The inner XML of each shared string, such as `<t>no</t>`. Cells refer to them by index from 0.
   */
  strings?: readonly string[]
  /** Additional parts by path. */
  others?: Readonly<Record<string, string | Uint8Array>>
  /** Added to the workbook's element after its sheets. */
  settings?: string
}

/** An Excel workbook. With a macro part in `others`, it is one with macros. */
export function workbookBytes({ others = {}, settings = '', sheets, strings = [] }: WorkbookParts): Promise<Uint8Array> {
  const names = Object.keys(sheets)
  const hasMacros = 'xl/vbaProject.bin' in others
  const part = (index: number) => `xl/worksheets/sheet${index + 1}.xml`
  const sheetMl = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
  const main = hasMacros ? 'application/vnd.ms-excel.sheet.macroEnabled.main+xml' : `${sheetMl}.sheet.main+xml`
  // Charts and drawings get their own type only under these exact paths. Other extra parts in XML
  // have the default type for their extension.
  const types: Record<string, string> = {
    'xl/workbook.xml': main,
    'xl/sharedStrings.xml': `${sheetMl}.sharedStrings+xml`,
    ...Object.fromEntries(names.map((_, index) => [part(index), `${sheetMl}.worksheet+xml`])),
    ...(hasMacros && { 'xl/vbaProject.bin': 'application/vnd.ms-office.vbaProject' }),
    ...('xl/charts/chart1.xml' in others && {
      'xl/charts/chart1.xml': 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml',
    }),
    ...('xl/drawings/drawing1.xml' in others && {
      'xl/drawings/drawing1.xml': 'application/vnd.openxmlformats-officedocument.drawing+xml',
    }),
  }
  // The first sheet's target is relative, `worksheets/sheet1.xml`, and those of later sheets start
  // at the root, `/xl/worksheets/sheet2.xml`, so a workbook with two sheets has both forms.
  // `others` is spread last, so a part in it replaces a built one with the same path.
  return archiveOf({
    '[Content_Types].xml': `<Types xmlns="${MAIN}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${Object.entries(
      types,
    )
      .map(([name, type]) => `<Override PartName="/${name}" ContentType="${type}"/>`)
      .join('')}</Types>`,
    '_rels/.rels': relationships([{ type: `${RELATIONSHIPS}/officeDocument`, target: 'xl/workbook.xml' }]),
    'xl/_rels/workbook.xml.rels': relationships([
      ...names.map((_, index) => ({ type: `${RELATIONSHIPS}/worksheet`, target: index ? `/${part(index)}` : part(index).slice(3) })),
      { type: `${RELATIONSHIPS}/sharedStrings`, target: 'sharedStrings.xml' },
      ...(hasMacros ? [{ type: 'http://schemas.microsoft.com/office/2006/relationships/vbaProject', target: 'vbaProject.bin' }] : []),
    ]),
    'xl/workbook.xml': `<workbook xmlns="${MAIN}/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}"><sheets>${names
      .map((name, index) => `<sheet name="${name}" sheetId="${index + 1}" r:id="rId${index + 1}"/>`)
      .join('')}</sheets>${settings}</workbook>`,
    'xl/sharedStrings.xml': `<sst xmlns="${MAIN}/spreadsheetml/2006/main">${strings.map((text) => `<si>${text}</si>`).join('')}</sst>`,
    ...Object.fromEntries(Object.values(sheets).map((content, index) => [part(index), `${SHEET_OPENS}${content}</worksheet>`])),
    ...others,
  })
}

async function archiveOf(parts: Readonly<Record<string, string | Uint8Array>>): Promise<Uint8Array> {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false })
  for (const [name, content] of Object.entries(parts))
    await writer.add(name, new Uint8ArrayReader(typeof content === 'string' ? Buffer.from(content) : content))
  return writer.close()
}

/** Every part of an archive, in order. */
export async function partsOf(bytes: Uint8Array): Promise<Record<string, string>> {
  // Latin-1 maps each byte to one character, so two strings are equal only if their bytes are,
  // also for parts that aren't text. In return, a letter such as é shows up as two characters,
  // because the parts are written in UTF-8.
  const parts: Record<string, string> = {}
  for (const entry of await new ZipReader(new Uint8ArrayReader(bytes), { useWebWorkers: false }).getEntries())
    if (!entry.directory) parts[entry.filename] = Buffer.from(await entry.getData(new Uint8ArrayWriter())).toString('latin1')
  return parts
}
