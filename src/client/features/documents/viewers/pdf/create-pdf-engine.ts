import { browserImageDataToBlobConverter, type IPdfiumExecutor, PdfEngine } from '@embedpdf/engines'
import { FontCharset, PdfErrorCode, type PdfErrorReason, Task } from '@embedpdf/models'
import PDFIUM_WASM_URL from '@embedpdf/pdfium/pdfium.wasm?url'
import type { PdfiumAnswer, PdfiumCall, StartPdfium } from './pdf-worker.ts'

type Call = Task<unknown, PdfErrorReason, unknown>

/**
 * Starts the PDF framework's engine, PDFium, in a worker loaded from a file. The framework would create its worker from text, which isn't
 * allowed here. `onEnd` is called when the engine has stopped for good.
 */
export async function createPdfEngine(onEnd: (error: Error) => void): Promise<PdfEngine<Blob>> {
  const worker = new Worker(new URL('./pdf-worker.ts', import.meta.url), { type: 'module' })
  const waiting = new Map<number, Call>()
  let calls = 0
  const started = Promise.withResolvers<void>()
  let failure: PdfErrorReason | undefined
  const fail = (message: string) => {
    worker.terminate()
    failure = { code: PdfErrorCode.Unknown, message }
    started.reject(new Error(message))
    for (const task of waiting.values()) task.reject(failure)
    waiting.clear()
    onEnd(new Error(message))
  }
  worker.onerror = ({ message }) => fail(message || 'The PDF engine has stopped')
  worker.onmessage = ({ data }: MessageEvent<PdfiumAnswer>) => {
    if (data.type === 'started') return started.resolve()
    if (data.type === 'broken') return fail(data.reason)
    const task = waiting.get(data.id)
    if (data.type === 'progress') return task?.progress(data.value)
    waiting.delete(data.id)
    if (data.type === 'done') task?.resolve(data.value)
    else task?.fail(data.value)
  }
  worker.postMessage({ wasm: new URL(PDFIUM_WASM_URL, location.href).href, ...pdfFonts() } satisfies StartPdfium)
  await started.promise

  const call = (method: string, args: unknown[]): Call => {
    const task: Call = new Task()
    if (failure) {
      task.reject(failure)
      return task
    }
    waiting.set(++calls, task)
    worker.postMessage({ id: calls, method, args } satisfies PdfiumCall)
    return task
  }
  const executor = new Proxy({} as IPdfiumExecutor, {
    get: (_, method: string) => (method === 'destroy' ? () => worker.terminate() : (...args: unknown[]) => call(method, args)),
  })
  return new PdfEngine<Blob>(executor, { imageConverter: browserImageDataToBlobConverter })
}

// Fonts for PDFs that name a font without including it. They come with the app, because the engine would download its own from a server.

const files = import.meta.glob<string>(
  [
    '../../../../../../node_modules/@embedpdf/fonts-{arabic,hebrew,jp,kr,sc,tc}/fonts/*-Regular.{otf,ttf}',
    '../../../../../../node_modules/@expo-google-fonts/{arimo,cousine,tinos}/**/*_{400Regular,400Regular_Italic,700Bold,700Bold_Italic}.ttf',
  ],
  { eager: true, import: 'default', query: '?url' },
)

function addressOf(name: string): string {
  const found = Object.entries(files).find(([path]) => path.includes(`/${name}.`))
  if (!found) throw new Error(`The app was built without the font ${name}`)
  return new URL(found[1], location.href).href
}

const stylesOf = (family: string) => [
  { url: addressOf(`${family}_400Regular`) },
  { url: addressOf(`${family}_400Regular_Italic`), italic: true },
  { url: addressOf(`${family}_700Bold`), weight: 700 },
  { url: addressOf(`${family}_700Bold_Italic`), italic: true, weight: 700 },
]

const pdfFonts = (): Pick<StartPdfium, 'fonts' | 'kinds'> => ({
  fonts: {
    [FontCharset.ARABIC]: addressOf('NotoNaskhArabic-Regular'),
    [FontCharset.CHINESEBIG5]: addressOf('NotoSansHant-Regular'),
    [FontCharset.GB2312]: addressOf('NotoSansHans-Regular'),
    [FontCharset.HANGEUL]: addressOf('NotoSansKR-Regular'),
    [FontCharset.HEBREW]: addressOf('NotoSansHebrew-Regular'),
    [FontCharset.SHIFTJIS]: addressOf('NotoSansJP-Regular'),
  },
  // As wide as Arial, Times and Courier, with Greek and Cyrillic letters. Some PDFs name letters by their numbers in Arial. The later
  // versions of Arimo's package have other numbers in italics.
  kinds: { plain: stylesOf('Arimo'), serif: stylesOf('Tinos'), typewriter: stylesOf('Cousine') },
})
