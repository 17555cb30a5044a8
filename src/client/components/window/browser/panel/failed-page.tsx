/*
 * Picks the notice for a failed page from what is known of the failure: first what was found at a
 * file's path, then a certificate problem, then the plain load error.
 */
import { FileQuestionMark, Globe, ShieldAlert } from 'lucide-react'
import { missedPathNotice } from '../../../../lib/typed-path/locate-typed-path.ts'
import { Button } from '../../../ui/button.tsx'
import { certificateProblemOf, failedLoadCopy } from '../failed-load.ts'
import type { PageFailure } from './page-failure.ts'
import { PageNotice } from './page-notice.tsx'

/** Why a page could not be shown, and the way to try again. */
export function FailedPage({ failure, onReload }: { failure: PageFailure; onReload: () => void }) {
  const { certificate, load, located } = failure
  const again = (
    <Button onClick={onReload} size="sm" type="button" variant="outline">
      Try again
    </Button>
  )
  // This wins over the load error, which may have been on show until the path was looked up.
  // Retrying is offered only if there was a load.
  if (located?.kind === 'missing' || located?.kind === 'failed') {
    return (
      <PageNotice heading="Couldn’t open this" icon={<FileQuestionMark />} text={missedPathNotice(located)}>
        {load && again}
      </PageNotice>
    )
  }
  // Other kinds of located say nothing here, so without a load there is no notice at all.
  if (!load) return null
  const { code, heading, summary } = failedLoadCopy(load)
  // Keeps the error's code but replaces its general heading and summary with the certificate's own
  // problem.
  if (certificate !== undefined) {
    return (
      <PageNotice
        code={code}
        heading="The connection to this site isn’t private"
        icon={<ShieldAlert />}
        text={certificateProblemOf(certificate)}
      >
        {again}
      </PageNotice>
    )
  }
  return (
    <PageNotice code={code} heading={heading} icon={<Globe />} text={summary}>
      {again}
    </PageNotice>
  )
}
