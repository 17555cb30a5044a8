import type { Layout } from '../../../shell/contracts.ts'
import { mayReadIn } from '../../../shell/paths/refusals.ts'
import { isLocalAddress, mayReadLocalAddress } from './addresses.ts'

type LocalFileGateInput = {
  /** Where the page is now, as the main process sees it: a page can be faster than the events of a connection. */
  currentUrl: () => string | undefined
  readLayout?: () => Promise<Layout>
}

/** Keeps an agent out of the local files that it may not read, wherever a page of its chat shows one. */
export function createLocalFileGate({ currentUrl, readLayout }: LocalFileGateInput) {
  let layout: Layout | undefined
  let isLoaded = false

  async function load(): Promise<void> {
    layout = (await readLayout?.()) ?? layout
    isLoaded = true
  }
  const hides = (address: string | undefined): boolean =>
    address !== undefined && isLocalAddress(address) && !(layout && mayReadLocalAddress(layout, address))

  return {
    load,
    hides,
    /** The same for a place of this computer. */
    mayRead: (real: string): boolean => layout !== undefined && mayReadIn(layout)(real),
    /** Whether the page is closed to the agent. It is until the folders are known. */
    isClosed: (): boolean => !isLoaded || hides(currentUrl()),
    /** Looks again at the folders: one may have been opened to the session meanwhile. */
    async mayOpen(address: string): Promise<boolean> {
      await load()
      return !hides(address)
    },
    /** The folders as they are now. */
    layout: async (): Promise<Layout | undefined> => {
      await load()
      return layout
    },
  }
}
