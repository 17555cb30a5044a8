/** What means something else when written as itself, such as quotes and line breaks, or may not be written at all. */
const NEEDS_REFERENCE = /^[\s"&'<>\p{Cc}\p{Cs}]$/u

/** Writes letters as themselves, because the viewer's component doesn't decode references in attributes: a bullet would read "&#x2022;". */
export const decodeReferences = (xml: string): string =>
  xml.replaceAll(/&#(?:x([\da-f]{1,6})|(\d{1,7}));/gi, (reference, hex?: string, decimal?: string) => {
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    const letter = code < 0x11_00_00 ? String.fromCodePoint(code) : ''
    return !letter || NEEDS_REFERENCE.test(letter) ? reference : letter
  })
