/*
 * Sets up a page with a note box and a message composer, both with dictation, on top of a scripted
 * service. The `service` object is shared by the handlers and the test: the handlers count what
 * they receive in it, and the test changes its fields to decide what they answer. Setup has to
 * come first, so the globals and handlers are in place before the components are loaded. A
 * submitted prompt is shown in the `output` element, where the test can read it.
 */
import { os } from '@orpc/server'
import { LucideProvider } from 'lucide-react'
import { useRef, useState } from 'react'
import { QueryClientProvider } from '@tanstack/react-query'
import { z } from 'zod'
import type { DictationEvent } from '../../../../../main/platform/dictation/live-dictation.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { createQueryClient } from '../../../common/base/rpc/query-client.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import type { PromptInputHandle } from '../composer/prompt-input.tsx'

/** What the service receives, and what the test makes it answer. */
const service = {
  fed: 0,
  held: 0,
  isDown: false,
  whole: [] as { size: number; type: string }[],
  words: 'Hello to all of you',
  // Does nothing until `listen` waits for an event and puts its own resolver here.
  say: (_event: DictationEvent) => {},
}
Object.assign(globalThis, { api: { platform: 'linux', homeDir: '/home/ann' }, service })

/**
 * Yields once and then stays open, like a subscription whose value doesn't change again.
 */
const live = (value: unknown) =>
  os.handler(async function* () {
    yield value
    await new Promise(() => {})
  })
serveInPage({
  auth: { live: { hasToken: live(true) }, platform: os.handler(() => ({ hasAccounts: true, website: '' })) },
  preferences: { live: { get: live({}) } },
  dictation: {
    access: { status: os.handler(() => 'unsupported') },
    feed: os.input(z.object({ audio: z.instanceof(Blob), id: z.literal('one') })).handler(({ input }) => {
      // Adds up the bytes, which is enough to tell that live audio has arrived.
      service.fed += input.audio.size
    }),
    finish: os.handler(() => {}),
    live: {
      hold: os.handler(async function* ({ signal }) {
        // The number of open holds: connecting raises it, and aborting the call lowers it.
        service.held++
        signal?.addEventListener('abort', () => service.held--)
        yield true
        await new Promise(() => {})
      }),
      listen: os.handler(async function* () {
        for (;;) {
          // Each turn installs a fresh resolver. An event said before the next turn has begun
          // would go to a promise that is already settled and be dropped, so events must be said
          // one at a time.
          const event = await new Promise<DictationEvent>((resolve) => (service.say = resolve))
          yield event
          if (event.type === 'lost') return
        }
      }),
    },
    transcribe: os.input(z.object({ audio: z.instanceof(Blob), surface: z.string() })).handler(({ input: { audio } }) => {
      // Noted before the answer is chosen, so failed attempts count too.
      service.whole.push({ size: audio.size, type: audio.type })
      return service.isDown ? { ok: false, failure: { kind: 'connection' } } : { ok: true, text: service.words }
    }),
  },
})
/**
 * Imported dynamically so that these modules run after the setup above. Static imports would be
 * evaluated before it.
 */
const { ComposerServicesContext } = await import('../composer/composer-services.ts')
const { PromptInput } = await import('../composer/prompt-input.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { ComposerDictation } = await import('./composer-dictation.tsx')
const { DictatedTextarea } = await import('./dictated-textarea.tsx')
const { useDictatedText } = await import('./use-dictated-text.ts')

const SERVICES = { Dictation: ComposerDictation }
const client = createQueryClient()

function Note() {
  // The text takes up 7 of the 20 characters allowed, including the two spaces at its end.
  const [value, onChange] = useState('Note:  ')
  const dictation = useDictatedText({ maxLength: 20, onChange, surface: 'note', value })
  return <DictatedTextarea aria-label="Note" dictation={dictation} onChange={(event) => onChange(event.target.value)} value={value} />
}

export function Dictation() {
  const input = useRef<PromptInputHandle>(null)
  const [sent, setSent] = useState<string>()
  const [hasNote, setHasNote] = useState(true)
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <div className="grid gap-6 bg-background p-6">
            {hasNote && <Note />}
            <button onClick={() => setHasNote(false)} type="button">
              Close the note
            </button>
            <ComposerServicesContext value={SERVICES}>
              <PromptInput
                label="Message"
                modelURI="model:auto"
                onSubmit={({ prompt }) => {
                  setSent(prompt)
                  input.current?.clear()
                }}
                ref={input}
              />
            </ComposerServicesContext>
            <output>{sent}</output>
          </div>
          <Toaster />
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}
