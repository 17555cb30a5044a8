import type { FontFallbackConfig } from '@embedpdf/engines'
import { FontCharset } from '@embedpdf/models'

// What is drawn where a PDF names a font and does not bring it. They come with the app: the engine's own would be asked of a server.

const files = import.meta.glob<string>(
  [
    '../../../../../node_modules/@embedpdf/fonts-*/fonts/*-Regular.{otf,ttf}',
    '../../../../../node_modules/@embedpdf/fonts-latin/fonts/NotoSans-{Bold,BoldItalic,Italic}.ttf',
  ],
  { eager: true, import: 'default', query: '?url' },
)

function addressOf(name: string): string {
  const found = Object.entries(files).find(([path]) => path.includes(`/${name}.`))
  if (!found) throw new Error(`The app was built without the font ${name}`)
  return new URL(found[1], location.href).href
}

export function pdfFonts(): FontFallbackConfig {
  const latin = [
    { url: addressOf('NotoSans-Regular') },
    { url: addressOf('NotoSans-Italic'), italic: true },
    { url: addressOf('NotoSans-Bold'), weight: 700 },
    { url: addressOf('NotoSans-BoldItalic'), italic: true, weight: 700 },
  ]
  return {
    fonts: {
      [FontCharset.ARABIC]: addressOf('NotoNaskhArabic-Regular'),
      [FontCharset.CHINESEBIG5]: addressOf('NotoSansHant-Regular'),
      [FontCharset.GB2312]: addressOf('NotoSansHans-Regular'),
      [FontCharset.HANGEUL]: addressOf('NotoSansKR-Regular'),
      [FontCharset.HEBREW]: addressOf('NotoSansHebrew-Regular'),
      [FontCharset.SHIFTJIS]: addressOf('NotoSansJP-Regular'),
    },
    // Without it, words in Greek or Cyrillic letters are left out.
    defaultFont: latin,
  }
}
