import type { Launches } from '@tesselwick/desktop/types/launches.ts'

/** The system's menu for the app passes this to open another window. */
const NEW_WINDOW_ARGUMENT = '--new-window'

/** A request that reaches the app from outside its windows. */
export type LaunchRequest =
  | { type: 'link'; url: string }
  | { type: 'files'; paths: string[] }
  | { type: 'activate' }
  /** `newWindow` is set if the person chose "New Window" in the system's menu for the app. */
  | { type: 'secondLaunch'; newWindow: boolean; url?: string; files?: string[] }

type LaunchActions = {
  comeForward: () => void
  /** Shows why this launch couldn't open a workspace. */
  focusRefusal: () => void
  openLink: (url: string) => void
  openFiles: (paths: string[]) => void
  activate: () => void
  /** Returns whether a window opened. */
  openNewWindow: () => boolean | Promise<boolean>
  restoreWindows: (start: { personAsked: boolean }) => void
  log: (line: string) => void
}

export type LaunchStage = 'booting' | 'open' | 'refused'
export type Launch = ReturnType<typeof createLaunch>

/** Decides whether windows may open yet, and what happens to requests until then. Used for the life of the process. */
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
    /**
     * Brings the app forward because the person asked for something. Before there are windows, this is remembered for those that will open.
     */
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
    /** Called once during the start, when windows can open. */
    openWindows(): void {
      if (stage !== 'booting') throw new Error(`The windows cannot open from launch stage ${stage}`)
      stage = 'open'
      actions.restoreWindows({ personAsked })
    },
  }
}

/**
 * Turns the desktop's events about later launches into requests. Links and files of this launch arrive in the same way. If the app is
 * ending, it can't show anything, so it restarts with the request.
 */
export function handleLaterLaunches(
  launches: Pick<Launches, 'on'>,
  launch: Launch,
  { isLeaving, startAgain }: { isLeaving: () => boolean; startAgain: (given: string[]) => void },
): void {
  const receive = (request: LaunchRequest, given: string[]) => {
    if (isLeaving()) return startAgain(given)
    // If a person starts the app with a link or a file, show a window, even if only to explain why nothing opens.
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
