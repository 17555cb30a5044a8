/*
 * Serves a scripted provider backend inside the page and renders the model picker and the app's
 * modals on top of it. The module's variables are the backend's state: handlers change them and
 * call `changed`, which makes the `live` streams send their values again. The scenes share that
 * state and differ in how the settings are reached: through the picker or through a button that
 * marks a row. The procedures must be served before the components are imported.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { z } from 'zod'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { scriptedAccounts } from '../../../common/providers/connect-button/scripted-accounts.fixture.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const REFUSED = 'OpenAI doesn’t accept the key. Copy the whole key again, or make a new one.'
const refusals = { BAD_REQUEST: { data: z.object({ field: z.string() }) }, UNAUTHORIZED: { data: z.object({ field: z.string() }) } }

const calls: unknown[] = []
/**
 * The key starts out refused, so the first view already has an error to explain.
 */
let key = 'sk-wrong'
let disabled: string[] = []
let providers = [
  { id: 'one', type: 'openai', displayName: 'Work' },
  { id: 'two', type: 'ollama', displayName: 'Ollama' },
]
/**
 * Holds one resolver for each stream that waits for the next change.
 */
const readers = new Set<() => void>()
/**
 * Makes a handler that sends the current value at once and again after each wake-up. It takes a
 * function, not a value, because `providers` and `disabled` are reassigned.
 */
const live = <Value,>(read: () => Value) =>
  os.handler(async function* () {
    for (;;) {
      yield read()
      await new Promise<void>((resolve) => readers.add(resolve))
    }
  })
/**
 * Resolving a promise resumes its stream later, not inside this loop. The set is therefore cleared
 * before a stream can add its next resolver, and none of those is lost.
 */
function changed() {
  for (const go of readers) go()
  readers.clear()
}
/**
 * Only the first connection can be refused, and only "sk-good" ends that; Ollama works with
 * whatever key is set.
 */
const isRefused = (id: string) => id === 'one' && key !== 'sk-good'

serveInPage({
  ...scriptedAccounts().procedures,
  providerConfig: {
    live: { list: live(() => providers), disabled: live(() => disabled) },
    whyKeysAreNotSaved: os.handler(() => null),
    verify: os
      .errors(refusals)
      .input(z.object({ id: z.string() }))
      .handler(({ errors, input }) => {
        if (isRefused(input.id)) throw errors.UNAUTHORIZED({ message: REFUSED, data: { field: 'apiKey' } })
      }),
    update: os
      .errors(refusals)
      .input(z.object({ id: z.string(), change: z.record(z.string(), z.string()), skipValidation: z.boolean() }))
      .handler(({ errors, input }) => {
        // Recorded before the refusal below, so that a test sees failed attempts as well.
        calls.push(input.change)
        // A refused key is kept too: after "sk-worse" is sent, `verify` still fails. A change
        // without a key leaves the old one in place.
        key = input.change.apiKey ?? key
        if (isRefused(input.id))
          throw errors.UNAUTHORIZED({ message: `Couldn’t check the OpenAI API key. ${REFUSED}`, data: { field: 'apiKey' } })
        // Not reached after a refusal, so the streams send nothing new then.
        changed()
      }),
    remove: os.input(z.object({ id: z.string() })).handler(({ input }) => {
      providers = providers.filter(({ id }) => id !== input.id)
      changed()
    }),
    setEnabled: os.input(z.object({ id: z.string(), enabled: z.boolean() })).handler(({ input }) => {
      // Holds at most one id: turning a connection on empties the list, and turning one off
      // replaces it.
      disabled = input.enabled ? [] : [input.id]
      changed()
    }),
  },
  gateway: {
    models: {
      live: {
        list: live(() => ({
          connections: providers.map((config) => ({ ...config, isOff: disabled.includes(config.id) })),
          routes: {},
          signedOut: [],
          waiting: [],
          errors: isRefused('one') ? [{ config: providers[0], message: 'Failed to fetch models for Work', why: REFUSED }] : [],
          models: [],
        })),
      },
      readAgain: os.handler(changed),
    },
  },
  preferences: { live: { defaultModelURI: live(() => null) } },
})
/**
 * Static imports would run before the rest of this module. Loading the components here lets them
 * start with the procedures already served.
 */
const { ModelPicker } = await import('../../../common/models/picker/model-picker.tsx')
const { OstrelModals } = await import('../../../window/modals/index.tsx')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
// Shares the array itself, so a test also sees calls that are added later.
Object.assign(globalThis, { calls })

const client = new QueryClient()
const Window = () => (
  <QueryClientProvider client={client}>
    <TooltipProvider>
      <div className="flex h-screen items-end justify-end bg-background p-4 text-sm text-foreground">
        <ModelPicker onChoose={() => {}} />
      </div>
      <OstrelModals />
    </TooltipProvider>
  </QueryClientProvider>
)
export const FromPicker = () => <Window />

/**
 * The mark has the form that `ProvidersSection` builds from a connection's id, here "one".
 */
const openMarked = () => getDefaultStore().set(settingsModalAtom, { kind: 'row', mark: 'provider:one', tab: 'Providers' })
export const FromErrorCard = () => (
  <>
    <button onClick={openMarked} type="button">
      Open provider settings
    </button>
    <Window />
  </>
)
