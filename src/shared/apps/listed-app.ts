import type { AppAuth } from './manifest.ts'

// What windows know about the workspace's apps. This never includes a key or a token.

/** The state of an app. It is stale if the app was tested with another setup than its current one, and missing if nobody has tested it. */
export type AppStatus = 'connected' | 'declined' | 'failed' | 'needs-approval' | 'needs-key' | 'needs-sign-in' | 'stale'

/** This computer's last recorded connection to an app. Times are in milliseconds. */
export type ListedConnection = {
  status: Exclude<AppStatus, 'stale'>
  account?: string
  toolCount?: number
  /** Why the app isn't connected, worded for the person. */
  trouble?: string
  /** Why a sign-in didn't connect the app. */
  ended?: 'expired' | 'refused'
  connectedAt?: number
  updatedAt: number
  /** Set if the person signs in on the service's website on this computer only. */
  webHere?: object
}

type Common = {
  slug: string
  name: string
  /** The person's own name for the account, or else the one with which the app is signed in. */
  account?: string
  connection?: ListedConnection
  /**
   * The only origin to which the app's key or sign-in may go. When the person enters one on a card, this is sent along, so that it applies
   * to the origin that the card showed.
   */
  credentialOrigin: string
  hasCredential: boolean
  /** The service's own site. */
  home?: string
  icon?: string
  /** Why the app's key or sign-in can't be read right now, usually because the keyring is locked. */
  locked?: string
  /** The app is connected, but no agent has written down yet how it is used. */
  needsGuide?: boolean
  /** The service in the directory to which the app belongs. */
  service?: string
  /** Increases whenever another sign-in replaces the app's current one, or it is abandoned with the app. */
  signInTurn?: number
  /** The site whose icon is used if the app has none. */
  site?: string
  status?: AppStatus
}
/** Where the person can get a key. */
type KeyHelp = { keyPage?: string }

export type ListedApp = Common &
  (
    | ({ type: 'api' | 'mcp'; authKind: AppAuth['kind']; endpoint: string } & KeyHelp)
    | ({
        type: 'mcp-local'
        authKind: 'env' | 'none'
        /** The server is part of Tesselwick and controls a Mac app. */
        bundled: boolean
        /** The package. */
        endpoint: string
        /** A description of what would run on this computer. The person allows exactly this. */
        runs: string
      } & KeyHelp)
    | {
        type: 'web'
        endpoint: string
        /** The service has an address for each account, by its email address. */
        opensByAccount: boolean
        signIn: string
        /** The sites that the app's sign-in opens in the built-in browser. The app's own comes first. */
        signInSites: string[]
      }
  )

export type ListedApps = {
  apps: ListedApp[]
  /** The apps whose setup can't be read. */
  invalid: { slug: string; message: string }[]
}

/** Where a sign-in page opens: in the computer's default browser, or in a tab of the window. */
export type SignInPlace = 'external' | 'tab'

/** The result of starting a sign-in. */
export type SignInStart =
  /** `state` identifies this sign-in, so that it can be cancelled. It is over once the app's `signInTurn` is higher than `turn`. */
  | { kind: 'started'; state: string; turn: number; url: string }
  /** The app's existing sign-in still works, so there is no page to open. */
  | { kind: 'connected' }
  /**
   * The app's connection also records this, and its chat was told, unless the person cancelled the sign-in or started another one
   * meanwhile.
   */
  | { kind: 'failed'; message: string }

/** The result of setting up an app from the directory. */
export type AppSetUp =
  | { kind: 'set-up'; slug: string }
  /** The service is used on its website, where the built-in browser can be signed in to one account only, and an app has it already. */
  | { kind: 'only-one' }
  /** The directory doesn't know how to connect to the service, so the agent has to find out. */
  | { kind: 'needs-agent' }

/** A tool of an app's server, as the app's page lists it. */
export type AppTool = {
  name: string
  description?: string
  /** The tool changes nothing, so the page may run it. */
  isRead: boolean
  params: AppToolParam[]
}
export type AppToolParam = { name: string; type: string; required: boolean; description?: string; enum?: string[] }

/** The result of running a tool on the page. */
export type AppAnswer = {
  /** As data URLs. */
  images: string[]
  isError: boolean
  /** How long the call took. */
  ms: number
  text: string
}
