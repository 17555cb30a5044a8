import type { Server } from 'node:http'
import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import type { Joined } from '@tesselwick/shared/joint.ts'
import type { Capability } from './agent-tools/capabilities/capability.ts'
import type { ChatEnd, ChatRemains } from './projects/chats/trash-chat.ts'
import type { RunFollower } from './agent/session/start-run.ts'
import type { Holds } from './base/at-stake.ts'
import type { WorkspaceConfig } from './base/workspace-config.ts'
import type { GuestBinder, SessionBinder } from './guests/guest-binders.ts'

/**
 * What one capability of the app brings to it. `main/app/rooms.ts` lists all rooms; the start, the quit and the router go over that
 * list and know none of them by name. What it `needs` of other rooms and `gives` to them meets at the start, which refuses a list in which
 * something is missing. What a room needs from above is handed to the function that makes its description.
 */
export type Room<Procedures extends object = object> = Joined & {
  /** What windows can ask of it, by namespace. Several rooms may add to one. */
  procedures?: Procedures
  /** What agents can do by it: tools, shell commands and script calls, in the order in which help lists them. */
  capabilities?: readonly Capability[]
  /** What windows draw from the app's own addresses, by the hosts of `src/shared/app-files.ts`. */
  hosts?: Readonly<Record<string, OriginHandler>>
  /** The same for documents in which strangers' scripts run: their addresses hold no secret. */
  openHosts?: Readonly<Record<string, OriginHandler>>
  /** The workspace's own server on loopback listens: for those who take its upgrades. Answers what ends their connections. */
  upgrades?: (server: Server) => () => void
  /** As the process starts, before there is a workspace or a window. Nobody waits for it. */
  starts?: (places: { userDataDir: string }) => Promise<void> | void
  /** Before any window or agent uses the workspace that opens, once for the process: it must be quick. */
  opens?: (config: WorkspaceConfig) => void
  /** Works beside the agents for as long as the workspace is open. Answers what ends it. */
  follows?: RunFollower
  /** What it has to do with each page that comes, from before the page's first load. */
  eachPage?: readonly GuestBinder[]
  /** What it has to do with the session that all pages share. */
  pageSession?: SessionBinder
  /** What ends with a chat that goes to the trash, such as its pages. A failure is reported and holds up nothing. */
  endsWithChat?: readonly ChatEnd[]
  /** What it removes once the chat's records are in the trash, such as temporary files. */
  removedWithChat?: readonly ChatRemains[]
  /** What it would lose or have to stop if the app, or a window, chat or page ended now. Ask for all rooms with `whatWouldBeLost`. */
  holds?: Holds
  /** What must be done before the app quits, once its windows and agents have come to rest. */
  leaving?: (places: { userDataDir: string }) => readonly LeavingStep[]
}

/** A step of leaving, with how long the quit waits for it. */
export type LeavingStep = { name: string; withinMs: number; run: () => unknown }
