import { z } from 'zod'

/** The state of this computer's connection to an app. */
export const AppConnectionSchema = z.object({
  status: z.enum(['connected', 'declined', 'failed', 'needs-approval', 'needs-key', 'needs-sign-in']),
  /** The account that the app is signed in as, if the service or an agent has said so since. */
  account: z.string().optional(),
  /** How many tools the app's server last listed. */
  toolCount: z.number().int().optional(),
  /** Identifies the manifest with which the connection was tested. Set only while connected. */
  manifestHash: z.string().optional(),
  /** Identifies the manifest of a local server that the person allowed to run on this computer. */
  approvedManifestHash: z.string().optional(),
  /** Why the app isn't connected, worded for agents. */
  error: z.string().optional(),
  /** The same for the person. */
  trouble: z.string().optional(),
  /** Why a sign-in ended without connecting the app. */
  ended: z.enum(['expired', 'refused']).optional(),
  /**
   * The service's website, if the person signs in there on this computer instead of in the way that is set up for all. Holds until the app
   * is disconnected here.
   */
  webHere: z.object({ url: z.string(), signIn: z.string().optional(), service: z.string().optional() }).optional(),
  /** Both times are in milliseconds. */
  connectedAt: z.number().optional(),
  updatedAt: z.number(),
})
export type AppConnection = z.infer<typeof AppConnectionSchema>

/** An app's secret, with the only web origin to which it may be sent. */
export type BoundToOrigin<Value> = { origin: string; value: Value }

/** Stores what an app's sign-in needs, both permanently and while it is in progress. */
export type AppOAuthStore = {
  saveState: (slug: string, state: string) => void
  getState: (slug: string) => string | undefined
  saveCodeVerifier: (slug: string, verifier: string) => void
  getCodeVerifier: (slug: string) => string | undefined
  /** Deletes the state and the verifier. */
  clearTransient: (slug: string) => void
  /** Returns the token endpoint's answer, with the origin for which it was issued. */
  getTokens: (slug: string) => BoundToOrigin<AppTokens> | undefined
  saveTokens: (slug: string, tokens: BoundToOrigin<AppTokens>) => void
  /** Returns the client data from a server at which the app registered itself. */
  getClient: (slug: string) => Record<string, unknown> | undefined
  saveClient: (slug: string, client: Record<string, unknown>) => void
}
export type AppTokens = { access_token: string; refresh_token?: string; [field: string]: unknown }

/** What a workspace stores about its apps on this computer only. */
export type AppsConfig = {
  connections: {
    get: (slug: string) => AppConnection | undefined
    set: (slug: string, connection: AppConnection) => void
    list: () => Readonly<Record<string, AppConnection>>
  }
  /**
   * Why the keys and sign-ins of apps can't be read right now, worded for the person. Until they can, reading one throws a
   * `KeysLockedError`, because nobody knows whether there is one.
   */
  whyLocked: () => string | undefined
  getCredential: (slug: string) => BoundToOrigin<string> | undefined
  setCredential: (slug: string, credential: BoundToOrigin<string>) => void
  /** Deletes the app's key, its sign-in and its connection, also while the keyring is locked. */
  disconnect: (slug: string) => void
  /** Absent if signing in to apps isn't possible. */
  oauth?: {
    /** Returns the address on this computer to which browsers return after a sign-in. */
    redirectUrl: () => string
    /** For services that have the platform as their client: the address to which they return, and where their codes are exchanged. */
    relayRedirectUrl: (service: string) => string
    relayTokenUrl: (service: string) => string
    store: AppOAuthStore
  }
}
