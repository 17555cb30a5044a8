import type { Launches } from '@tesselwick/desktop/types/launches.ts'

/** The system's own menu for the app starts it with this to get one more window. */
const NEW_WINDOW_ARGUMENT = '--new-window'

/** What reaches the app from outside its windows. */
export type LaunchRequest =
  | { type: 'link'; url: string }
  | { type: 'files'; paths: string[] }
  | { type: 'activate' }
  /** `newWindow`: the person picked "New Window" in the system's menu for the app. */
  | { type: 'secondLaunch'; newWindow: boolean; url?: string; files?: string[] }

type LaunchActions = {
  comeForward: () => void
  /** Shows why this launch opened no workspace. */
  focusRefusal: () => void
  openLink: (url: string) => void
  openFiles: (paths: string[]) => void
  activate: () => void
  /** Answers whether a window opened. */
  openNewWindow: () => boolean | Promise<boolean>
  restoreWindows: (start: { personAsked: boolean }) => void
  log: (line: string) => void
}

export type LaunchStage = 'booting' | 'open' | 'refused'
export type Launch = ReturnType<typeof createLaunch>

/** Decides, for the life of the process, whether a window may open yet and what becomes of each request meanwhile. */
export function createLaunch({ refused = false, ...actions }: LaunchActions & { refused?: boolean }) {
  let stage: LaunchStage = refused ? 'refused' : 'booting'
  let personAsked = false

  function comeForward() {
    if (stage === 'open') actions.comeForward()
    else personAsked = true
  }
  async function launchAgain({ newWindow, url, files = [] }: Extract<LaunchRequest, { type: 'secondLaunch' }>) {
    if (newWindow && stage === 'booting') actions.log('New Window during launch: boot opens the windows')
    else if (newWindow && (await actions.openNewWindow())) return
    comeForward()
    if (url !== undefined) actions.openLink(url)
    if (files.length) actions.openFiles(files)
  }

  return {
    get stage(): LaunchStage {
      return stage
    },
    windowsMayOpen: () => stage === 'open',
    /** For something that the person asked. Before there are windows, it is noted for those that will open. */
    comeForward,
    async receive(request: LaunchRequest): Promise<void> {
      if (stage === 'refused') {
        if (request.type === 'secondLaunch') actions.focusRefusal()
        return
      }
      switch (request.type) {
        case 'link':
          return actions.openLink(request.url)
        case 'files':
          return request.paths.length ? actions.openFiles(request.paths) : undefined
        case 'activate':
          return stage === 'open' ? actions.activate() : undefined
        case 'secondLaunch':
          return launchAgain(request)
      }
    },
    /** The start calls this once, when windows can open. */
    openWindows(): void {
      if (stage !== 'booting') throw new Error(`The windows cannot open from launch stage ${stage}`)
      stage = 'open'
      actions.restoreWindows({ personAsked })
    },
  }
}

/**
 * Turns what the desktop tells of later launches into requests. This launch's own links and files come the same way. An app that
 * is ending shows nothing any more: it is to start again with what was asked.
 */
export function hearLaunches(
  launches: Pick<Launches, 'on'>,
  launch: Launch,
  { isLeaving, startAgain }: { isLeaving: () => boolean; startAgain: (given: string[]) => void },
): void {
  const receive = (request: LaunchRequest, given: string[]) => {
    if (isLeaving()) return startAgain(given)
    // Whoever starts the app with a link or a file wants to see it, be it only to read why it opens nothing.
    const isForNothing = launch.stage === 'refused' && request.type !== 'activate'
    void launch.receive(isForNothing ? { type: 'secondLaunch', newWindow: false } : request)
  }
  launches.on('link', (url) => receive({ type: 'link', url }, [url]))
  launches.on('files', (paths) => receive({ type: 'files', paths }, paths))
  launches.on('activate', () => receive({ type: 'secondLaunch', newWindow: false }, []))
  launches.on('arguments', ({ arguments: given }) =>
    receive({ type: 'secondLaunch', newWindow: given.includes(NEW_WINDOW_ARGUMENT) }, given),
  )
}
