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
import { canSaveKeys, keyProtector, requireSavableKeys } from '../../../base/keys/key-protector.ts'

/** An account that the person signed in to. If it has no tokens, its session has ended and the person must sign in again. */
export const RegistrationSchema = z.object({
  /** Also the id of the account's connection. */
  id: AIProviderConfigIdSchema,
  /** The account's id at its provider. */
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
  /**
   * The provider's endpoints as of the last sign-in. Stored with the tokens, since anyone who could change them would receive the tokens.
   */
  setup: z.ZodType<Setup>
}

/** The result of `keep`. `dropped`: the person signed out, or started a newer sign-in to the account, after this one began. */
type Keeping<Kept> = { account: Kept; dropped?: undefined } | { account?: Kept; dropped: true }

/**
 * This computer's signed-in accounts of one kind, encrypted. Refreshes, sign-ins and sign-outs can overlap in any way. So no change
 * replaces tokens that it didn't know, and of a sign-in and a sign-out, the one that began later wins.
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

  /** When the person signs out, the account is removed. One that is still here without tokens was ended by the provider. */
  function noteSignedOutAccounts() {
    // Behind a locked keyring, the accounts' state isn't known. Reporting none as signed out would make a dismissed notice return once the
    // keyring is unlocked.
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

  type Change = { next?: Kept; spent?: Kept }
  const idOf = ({ next, spent }: Change) => spent?.id ?? next?.id ?? ''
  function isAsRead({ registrations }: State, change: Change): boolean {
    const stored = (registrations as Record<string, Kept | undefined>)[idOf(change)]
    if (!stored || !change.spent) return !stored && !change.spent
    return stored.refreshToken === change.spent.refreshToken && stored.accessToken === change.spent.accessToken
  }
  function changed(state: State, change: Change): State {
    if (!isAsRead(state, change)) return state
    const { [idOf(change)]: _, ...others } = state.registrations
    // A changed account keeps its place in the list.
    return {
      ...state,
      registrations: change.next ? { ...state.registrations, [idOf(change)]: change.next } : (others as typeof state.registrations),
    }
  }

  /**
   * Changes an account. `spent` is the account as read before the request, or undefined for a new one. `next` replaces it, or removes it if
   * undefined. If the stored tokens have changed since, nothing happens: that would bring back an account that was signed out, or overwrite
   * a new sign-in. If the disk refuses the change, it still counts: a spent token can't be used again.
   */
  function saveUnlessReplaced(change: Change): boolean {
    const isSaved = isAsRead(getStore().all(), change)
    if (isSaved) getStore().hold((state) => changed(state, change))
    else logger.info(`${provider} grant changed while a request was out; dropping its answer`)
    return isSaved
  }

  let time = 0
  /** For each account at its provider, when the sign-in or sign-out that now applies began. */
  const settledAt = new Map<string, number>()

  return {
    kind,
    all,
    find,
    saveUnlessReplaced,
    noteSignedOutAccounts,

    /** Settles once it is certain which accounts exist. When the app starts, the keyring may answer late. */
    async readable(): Promise<void> {
      if (hasWorkspaceConfig() && existsSync(getStore().file)) await keyProtector().answered?.()
    },

    currentSetup: (): Setup | undefined => (hasWorkspaceConfig() ? getStore().get('setup') : undefined),
    keepSetup: (setup: Setup) => getStore().set('setup', setup),

    /** Call when a sign-in begins, and pass the result to `keep`. */
    beginSignIn: (): number => ++time,
    /** Stores the result of a sign-in, replacing what was known about the same account. */
    keep({ begun, make, subject }: { begun: number; make: (previous: Kept | undefined) => Kept; subject: string }): Keeping<Kept> {
      const previous = all().find((account) => account.subject === subject)
      if ((settledAt.get(subject) ?? 0) > begun) return { account: previous, dropped: true }
      const account = make(previous)
      // Throws if the disk is full, so that the person hears of it.
      getStore().change(changed(getStore().all(), { next: account, spent: previous }))
      settledAt.set(subject, begun)
      return { account }
    },
    /** From here on, nothing in progress can use the account's tokens or store them again. */
    forget(account: Kept) {
      requireSavableKeys({ removes: true })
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

/** The account's email, or else its name. Several with the same email are numbered. */
export function labelAmong(account: Registration, all: readonly Registration[], unnamed: string): string {
  const place = all.filter(({ email }) => email === account.email).findIndex(({ id }) => id === account.id) + 1
  return `${account.email ?? account.name ?? unnamed}${place > 1 ? ` (${place})` : ''}`
}

export const accountHolderOf = ({ email, name }: Registration) =>
  email === undefined ? [] : [{ email, ...(name !== undefined && { name }) }]
