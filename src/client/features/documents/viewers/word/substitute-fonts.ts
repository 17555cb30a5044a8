import { editEach, type OfficeParts } from '../../../../common/files/archive-member-edits.ts'

/** Where text, styles and themes name a font. */
const NAMED_FONT = /(\s(?:w:(?:ascii|hAnsi|eastAsia|cs)|typeface)=")([^"]*code[^"]*)/gi
const EMBEDDED_FONT = /<w:font\b[^>]*\sw:name="([^"]*)"(?:(?!<\/w:font>).)*?<w:embed/gs
const SUBSTITUTE = 'Arial'

/** Whether a font is for program code, such as "Source Code Pro", but not "Lucida Sans Unicode". */
const isForCode = (font: string) => /\bcode\b/i.test(font) || /Code(?![a-z])/.test(font)

/**
 * Changes a Word file so that a missing font is replaced by one of its kind. By itself, the viewer's component takes every font with "code"
 * in its name for one of typewriters.
 */
export async function substituteFonts(parts: OfficeParts, isInstalled: (font: string) => boolean): Promise<ReadonlyMap<string, string>> {
  const table = parts.names.find((name) => name === 'word/fontTable.xml')
  const embedded = new Set(table === undefined ? [] : Array.from((await parts.read(table)).matchAll(EMBEDDED_FONT), ([, font]) => font))
  const substitute = (whole: string, attribute: string, font: string) =>
    isForCode(font) || embedded.has(font) || isInstalled(font) ? whole : attribute + SUBSTITUTE
  return editEach(/^word\/.*\.xml$/, (_, xml) => xml.replaceAll(NAMED_FONT, substitute))(parts)
}
