import { z } from 'zod'
import type { SiteDataAmounts, SiteDataChoice } from '../../../src/shared/browser/history.ts'
import { procedure } from '../../base/procedures.ts'

/** What the browser keeps of the sites that were visited. */
export type SiteData = {
  amounts: () => Promise<SiteDataAmounts>
  clearBrowsingData: (choice: SiteDataChoice) => Promise<void>
}

/** What windows ask of it, below `browsingData`. */
export const createSiteDataProcedures = (siteData: SiteData) => ({
  amounts: procedure.handler(() => siteData.amounts()),
  clear: procedure.input(z.object({ siteData: z.boolean(), cache: z.boolean() })).handler(({ input }) => siteData.clearBrowsingData(input)),
})
