import { z } from 'zod'

/** Where this computer's connection to an app stands. */
export const AppConnectionSchema = z.object({
  status: z.enum(['connected', 'declined', 'failed', 'needs-approval', 'needs-key', 'needs-sign-in']),
  /** The account that the app is signed in as, once known. */
  account: z.string().optional(),
  /** How many tools its server listed last. */
  toolCount: z.number().int().optional(),
  /** The manifest that the connection was tested under; only while connected. */
  manifestHash: z.string().optional(),
  /** The manifest of a local server that the person allowed to run here. */
  approvedManifestHash: z.string().optional(),
  error: z.string().optional(),
  /** How a sign-in ended that did not connect the app. */
  ended: z.enum(['expired', 'refused']).optional(),
  /** Times are in milliseconds. */
  connectedAt: z.number().optional(),
  updatedAt: z.number(),
})
export type AppConnection = z.infer<typeof AppConnectionSchema>

/** A secret of an app, with the one place that it may be sent to. */
export type BoundToOrigin<Value> = { origin: string; value: Value }

/** What an app's sign-in goes by: what is kept of it, and what it needs only while it is under way. */
export type AppOAuthStore = {
  saveState: (slug: string, state: string) => void
  getState: (slug: string) => string | undefined
  saveCodeVerifier: (slug: string, verifier: string) => void
  getCodeVerifier: (slug: string) => string | undefined
  /** Forgets the state and the verifier. */
  clearTransient: (slug: string) => void
  /** The token endpoint's answer, for the origin that it was given for. */
  getTokens: (slug: string) => BoundToOrigin<AppTokens> | undefined
  saveTokens: (slug: string, tokens: BoundToOrigin<AppTokens>) => void
  /** What a server that lets the app register itself knows it by. */
  getClient: (slug: string) => Record<string, unknown> | undefined
  saveClient: (slug: string, client: Record<string, unknown>) => void
}
export type AppTokens = { access_token: string; refresh_token?: string; [field: string]: unknown }

/** What a workspace keeps of its apps on this computer alone. */
export type AppsConfig = {
  connections: {
    get: (slug: string) => AppConnection | undefined
    set: (slug: string, connection: AppConnection) => void
    list: () => Readonly<Record<string, AppConnection>>
  }
  getCredential: (slug: string) => BoundToOrigin<string> | undefined
  setCredential: (slug: string, credential: BoundToOrigin<string>) => void
  /** Forgets the app's key, its sign-in and its connection. Throws before anything is forgotten where keys can't be changed. */
  disconnect: (slug: string) => void
  /** Absent where nobody can sign in to apps. */
  oauth?: {
    /** Where browsers come back to on this computer. */
    redirectUrl: () => string
    /** Where a service comes back to that knows our platform as its client, and where its codes are redeemed. */
    relayRedirectUrl: (service: string) => string
    relayTokenUrl: (service: string) => string
    store: AppOAuthStore
  }
}
