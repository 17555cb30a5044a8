import type { ReleaseInfo, UpdaterEvents, UpdaterPort } from './port.ts'

export type Fetching = { signal: AbortSignal; onProgress: (percent: number) => void }

/** Called with the version that an install requested by the person is about to put in place, or without one if the install failed. */
export type NoteRequest = (version: string | undefined) => void

/** A source of releases. `Release` identifies one and has the data to check its download; `Staged` is one that has been downloaded. */
type ReleaseSource<Release, Staged> = Pick<UpdaterPort, 'configureFeed' | 'isActive' | 'asksForPassword'> & {
  noteRequest: NoteRequest
  /** Finds the release to update to. `newest` is set even if the app already has it. */
  find(): Promise<{ newer?: Release; newest?: ReleaseInfo }>
  infoOf(release: Release): ReleaseInfo
  isSame(one: Release, other: Release): boolean
  /** Resolves once the build is complete, checked and ready to install. */
  fetch(release: Release, how: Fetching): Promise<Staged>
  install(staged: Staged | undefined): Promise<void>
}

type Running<Release> = { release: Release; control: AbortController; done: Promise<void> }

/** Checks for releases, downloads one at a time and reports the progress. */
export function createReleasePort<Release, Staged>(source: ReleaseSource<Release, Staged>): UpdaterPort {
  let events: UpdaterEvents | undefined
  let found: Release | undefined
  let running: Running<Release> | undefined
  let staged: { version: string; build: Staged } | undefined

  function downloadUpdate(): Promise<void> {
    if (found === undefined) return Promise.reject(new Error('There is no update to download'))
    if (running && source.isSame(running.release, found)) return running.done
    running?.control.abort()
    const control = new AbortController()
    const own = { release: found, control, done: fetchUpdate(found, control.signal) }
    running = own
    const isOver = () => {
      if (running === own) running = undefined
    }
    own.done.then(isOver, (error: unknown) => {
      isOver()
      if (!control.signal.aborted) events?.failed(asError(error), 'download')
    })
    return own.done
  }

  async function fetchUpdate(release: Release, signal: AbortSignal) {
    staged = undefined
    let told = -1
    const build = await source.fetch(release, {
      signal,
      onProgress(percent) {
        if (signal.aborted || Math.floor(percent) === told) return
        told = Math.floor(percent)
        events?.progress(told)
      },
    })
    signal.throwIfAborted()
    const info = source.infoOf(release)
    staged = { version: info.version, build }
    events?.downloaded(info)
  }

  return {
    configureFeed: () => source.configureFeed(),
    isActive: () => source.isActive(),
    asksForPassword: () => source.asksForPassword?.() ?? false,
    async checkForUpdates({ download }) {
      let answer: Awaited<ReturnType<typeof source.find>>
      try {
        answer = await source.find()
      } catch (error) {
        events?.failed(asError(error), 'check')
        throw error
      }
      const { newer, newest } = answer
      if (newer === undefined) {
        events?.notAvailable()
        return newest && { isUpdateAvailable: false, updateInfo: newest }
      }
      found = newer
      const updateInfo = source.infoOf(newer)
      events?.available(updateInfo)
      return { isUpdateAvailable: true, updateInfo, ...(download && { download: downloadUpdate() }) }
    },
    downloadUpdate,
    async install({ automatic }) {
      const noteRequest = automatic ? () => {} : source.noteRequest
      noteRequest(staged?.version)
      try {
        await source.install(staged?.build)
      } catch (error) {
        noteRequest(undefined)
        throw error
      }
    },
    listen(given) {
      events = given
    },
  }
}

const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)))
