import type { Layout } from '../../../shell/contracts.ts'
import { mayReadIn } from '../../../shell/paths/refusals.ts'
import { isLocalAddress, mayReadLocalAddress } from './addresses.ts'

type LocalFileGateInput = {
  /** The page's current address as the main process sees it. Events of a connection can lag behind the page. */
  currentUrl: () => string | undefined
  readLayout?: () => Promise<Layout>
}

/** Blocks an agent's access to pages of its chat that show local files it may not read. */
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
    /** Whether the agent may read a real path on this computer. */
    mayRead: (real: string): boolean => layout !== undefined && mayReadIn(layout)(real),
    /** Whether the page is closed to the agent. It is until the session's folders are known. */
    isClosed: (): boolean => !isLoaded || hides(currentUrl()),
    /** Reads the folders again first: one may have been opened to the session meanwhile. */
    async mayOpen(address: string): Promise<boolean> {
      await load()
      return !hides(address)
    },
    layout: async (): Promise<Layout | undefined> => {
      await load()
      return layout
    },
  }
}
