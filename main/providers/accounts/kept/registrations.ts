import { existsSync } from 'node:fs'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import type { SettingsStore } from '../../../base/settings-store.ts'
import { hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { noteSignedOut } from '../../../platform/sign-in/signed-out.ts'
import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { openKeyStore, workspaceKeysDir, type KeyStoreName } from '../../../base/keys/key-file.ts'
import { canSaveKeys, keyProtector } from '../../../base/keys/key-protector.ts'

/** An account that the person signed in to. Without tokens its session ended, and signing in again is required. */
export const RegistrationSchema = z.object({
  /** Also the id of the account's connection. */
  id: AIProviderConfigIdSchema,
  /** The account at its provider. */
  subject: z.string(),
  addedAt: z.iso.datetime(),
  accessToken: z.string().optional(),
  refreshToken: z.string().optional(),
  /** In epoch milliseconds. */
  expiresAt: z.number().optional(),
  email: z.string().optional(),
  name: z.string().optional(),
})
export type Registration = z.infer<typeof RegistrationSchema>

type Kind<Kept extends Registration, Setup> = {
  kind: Exclude<AccountKind, 'claude-account' | 'tesselwick'>
  /** For the log. */
  provider: string
  storeName: KeyStoreName
  title: string
  lost: string
  registration: z.ZodType<Kept>
  /** Where the provider's endpoints are, as its last sign-in was told. It lies with the tokens: whoever changed it would be sent them. */
  setup: z.ZodType<Setup>
}

/** What `keep` made of a finished sign-in. `dropped`: a sign-out, or a newer sign-in to the account, came after this one had begun. */
type Keeping<Kept> = { account: Kept; dropped?: undefined } | { account?: Kept; dropped: true }

/**
 * The accounts of one kind that this computer is signed in to, sealed. Refreshes, sign-ins and sign-outs overlap at will: every change
 * goes through `saveUnlessReplaced`, and of a sign-in and a sign-out the one that began last stands.
 */
export function createRegistrations<Kept extends Registration, Setup>(given: Kind<Kept, Setup>) {
  const { kind, provider } = given
  const StoreSchema = z.object({
    registrations: z.record(z.string(), given.registration).default({}),
    setup: given.setup.optional(),
  })
  type State = { registrations: Record<string, Kept>; setup?: Setup | undefined }
  let opened: { folder: string; store: SettingsStore<State> } | undefined

  function getStore(): SettingsStore<State> {
    const folder = workspaceKeysDir()
    if (opened?.folder === folder) return opened.store
    const store = openKeyStore<State>({
      name: given.storeName,
      title: given.title,
      lost: given.lost,
      schema: StoreSchema as z.ZodType<State>,
      folder,
    })
    store.onChange(() => {
      publisher.publish(`${kind}.updated`, null)
      publisher.publish('provider-config.updated', null)
      noteSignedOutAccounts()
    })
    opened = { folder, store }
    noteSignedOutAccounts()
    return store
  }

  /** A sign-out by the person removes the account: one that is still here without tokens ended by itself. */
  function noteSignedOutAccounts() {
    // Those behind a locked keyring are not known to be well: a notice that was dismissed would come back with the keyring.
    if (!canSaveKeys() && existsSync(getStore().file)) return
    const accounts = all()
    const ended = accounts.filter((account) => account.accessToken === undefined && account.refreshToken === undefined)
    noteSignedOut(
      kind,
      ended.map((account) => ({ providerConfigId: account.id, label: labelAmong(account, accounts, `${provider} account`) })),
    )
  }

  /** In the order in which they were added. */
  const all = (): Kept[] => (hasWorkspaceConfig() ? Object.values(getStore().get('registrations')) : [])
  const find = (id: string | undefined): Kept | undefined => all().find((account) => account.id === id)

  /**
   * The one writer. `spent` is what the caller had read before its request went out, nothing for an account that is new; `next` is to
   * take its place, nothing to forget it. An answer to tokens that are no longer here is dropped: it would bring back an account that
   * was signed out, or write over a fresh sign-in.
   */
  function saveUnlessReplaced({ next, spent }: { next?: Kept; spent?: Kept }): boolean {
    const id = spent?.id ?? next?.id
    if (id === undefined) return false
    const { [id]: stored, ...others } = getStore().get('registrations') as Record<string, Kept | undefined>
    const isAsRead = spent
      ? stored !== undefined && stored.refreshToken === spent.refreshToken && stored.accessToken === spent.accessToken
      : stored === undefined
    if (!isAsRead) {
      logger.info(`${provider} grant changed while a request was out; dropping its answer`)
      return false
    }
    // In its own place: a renewed account stays where it is in the list.
    const registrations = next ? { ...getStore().get('registrations'), [id]: next } : (others as Record<string, Kept>)
    getStore().set('registrations', registrations)
    return true
  }

  /** Renewed tokens that could not be written. */
  const unwritten = new Map<string, { next: Kept; spent: Kept }>()

  let time = 0
  /** When the sign-in or sign-out that stands had begun, by the account at its provider. */
  const settledAt = new Map<string, number>()

  return {
    kind,
    all,
    find,
    saveUnlessReplaced,
    noteSignedOutAccounts,

    /**
     * Keeps the tokens that `ask` brings in the place of spent ones, and answers whether it could. Where the disk refuses them they are
     * held for the next try: asked for again with what is spent, the provider would end the session.
     */
    async renewTokens(spent: Kept, ask: () => Promise<Kept>): Promise<{ isKept: boolean; next: Kept }> {
      const held = unwritten.get(spent.id)
      const renewal = held && held.spent.refreshToken === spent.refreshToken ? held : { next: await ask(), spent }
      unwritten.set(spent.id, renewal)
      const isKept = saveUnlessReplaced(renewal)
      unwritten.delete(spent.id)
      return { isKept, next: renewal.next }
    },

    /** Settles once accounts can be told from none: at the app's start the keyring may answer late. */
    async readable(): Promise<void> {
      if (hasWorkspaceConfig() && existsSync(getStore().file)) await keyProtector().answered?.()
    },

    currentSetup: (): Setup | undefined => (hasWorkspaceConfig() ? getStore().get('setup') : undefined),
    keepSetup: (setup: Setup) => getStore().set('setup', setup),

    /** To be called as a sign-in begins; `keep` wants the answer. */
    beginSignIn: (): number => ++time,
    /** Keeps what a sign-in brought, in the place of what was known of the same account. */
    keep({ begun, make, subject }: { begun: number; make: (previous: Kept | undefined) => Kept; subject: string }): Keeping<Kept> {
      const previous = all().find((account) => account.subject === subject)
      if ((settledAt.get(subject) ?? 0) > begun) return { account: previous, dropped: true }
      const account = make(previous)
      saveUnlessReplaced({ next: account, spent: previous })
      settledAt.set(subject, begun)
      return { account }
    },
    /** Nothing that is under way can use the account's tokens, or save them again, from here on. */
    forget(account: Kept) {
      saveUnlessReplaced({ spent: find(account.id) })
      settledAt.set(account.subject, ++time)
    },
  }
}
export type Registrations<Kept extends Registration, Setup> = ReturnType<typeof createRegistrations<Kept, Setup>>

export const withoutTokens = <Kept extends Registration>(account: Kept): Kept => ({
  ...account,
  accessToken: undefined,
  earliestRefreshAt: undefined,
  expiresAt: undefined,
  refreshToken: undefined,
})

/** The e-mail, else the name; several with one e-mail are numbered. */
export function labelAmong(account: Registration, all: readonly Registration[], unnamed: string): string {
  const place = all.filter(({ email }) => email === account.email).findIndex(({ id }) => id === account.id) + 1
  return `${account.email ?? account.name ?? unnamed}${place > 1 ? ` (${place})` : ''}`
}

export const personOf = ({ email, name }: Registration) => (email === undefined ? [] : [{ email, ...(name !== undefined && { name }) }])
