import type { AppAuth } from './manifest.ts'

// What windows are told of the workspace's apps. No key and no token is part of it.

/** Where an app stands. One that was tested under another setup than it has now is stale; absent while nobody has tried it. */
export type AppStatus = 'connected' | 'declined' | 'failed' | 'needs-approval' | 'needs-key' | 'needs-sign-in' | 'stale'

/** This computer's connection to an app, as it was last written. Times are in milliseconds. */
export type ListedConnection = {
  status: Exclude<AppStatus, 'stale'>
  account?: string
  toolCount?: number
  error?: string
  /** How a sign-in ended that did not connect the app. */
  ended?: 'expired' | 'refused'
  connectedAt?: number
  updatedAt: number
}

type Common = {
  slug: string
  name: string
  /** The account that the app is signed in as. */
  account?: string
  connection?: ListedConnection
  /** The one place that the app's key or sign-in is for. It goes along with whatever the person gives on a card that showed it. */
  credentialOrigin: string
  hasCredential: boolean
  /** The service's own pages. */
  home?: string
  icon?: string
  /** The service of the directory that it is for. */
  service?: string
  /** Grows whenever a sign-in of the app gives way to another one or is given up with the app. */
  signInTurn?: number
  /** The site whose icon stands for an app without one. */
  site?: string
  status?: AppStatus
}
/** Where a person gets a key. */
type KeyHelp = { keyPage?: string }

export type ListedApp = Common &
  (
    | ({ type: 'api' | 'mcp'; authKind: AppAuth['kind']; endpoint: string } & KeyHelp)
    | ({
        type: 'mcp-local'
        authKind: 'env' | 'none'
        /** A server that ships with Tesselwick, for an app of the Mac. */
        bundled: boolean
        /** The package. */
        endpoint: string
        /** What would run on this computer, in words. The person allows this and nothing else. */
        runs: string
      } & KeyHelp)
    | { type: 'web'; endpoint: string; signIn: string }
  )

export type ListedApps = {
  apps: ListedApp[]
  /** Those whose setup can't be read. */
  invalid: { slug: string; message: string }[]
}

/** Where a sign-in page opens: the computer's own browser, or a place in the window's. */
export type SignInPlace = 'external' | 'tab'

/** How the begin of a sign-in came out. */
export type SignInStart =
  /** `state` names this very sign-in to whoever gives it up. It is over once the app's turn is a later one than its own. */
  | { kind: 'started'; state: string; turn: number; url: string }
  /** The sign-in that the app had still serves: there is no page to open. */
  | { kind: 'connected' }
  /** The app's connection says so too, and its chat was told, unless the person gave it up or began another one meanwhile. */
  | { kind: 'failed'; message: string }

/** How setting an app up out of the directory came out. */
export type AppSetUp =
  | { kind: 'set-up'; slug: string }
  /** The directory knows too little of the way in: the agent has to find it out. */
  | { kind: 'needs-agent' }

/** A tool of an app's server, as its page lists it. */
export type AppTool = {
  name: string
  description?: string
  /** It changes nothing, so the page may run it. */
  isRead: boolean
  params: AppToolParam[]
}
export type AppToolParam = { name: string; type: string; required: boolean; description?: string; enum?: string[] }

/** What a read answered. */
export type AppAnswer = {
  /** As data addresses. */
  images: string[]
  isError: boolean
  /** How long it took. */
  ms: number
  text: string
}
