import { useSetAtom } from 'jotai'
import { FileQuestionMark, Globe, ShieldAlert } from 'lucide-react'
import { missedPathNotice } from '../../../common/files/typed-path/locate-typed-path.ts'
import type { GuestHandle } from '../../../common/pages/guest-handle.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { certificateProblemOf, failedLoadCopy } from '../failed-load.ts'
import type { PageFailure } from './page-failure.ts'
import { changeFailureAtom } from './page-failures-atom.ts'
import { PageNotice } from './page-notice.tsx'

/** Says why a page couldn't be shown, and offers to try again. */
export function FailedPage({ failure, guest }: { failure: PageFailure; guest: GuestHandle | undefined }) {
  const { below, certificate, load, located, targetId, url } = failure
  const changeFailure = useSetAtom(changeFailureAtom)
  const open = () => void guest?.load(url).catch(() => {}) // If it fails again, this screen comes back.
  const again = (
    // After a refused certificate, the previous page is still loaded, so reloading would load that one.
    <Button onClick={certificate === undefined ? () => guest?.reload() : open} size="sm" type="button">
      Try again
    </Button>
  )
  const trust = () =>
    rpcClient.browser.trustCertificate.call({ targetId, url }).then(
      (isTrusted) => isTrusted && open(),
      () => {}, // The page has closed.
    )
  const hasPage = guest !== undefined && guest.url() !== '' && guest.url() !== 'about:blank'
  const back = hasPage && (
    <Button onClick={() => changeFailure(targetId, () => below)} size="sm" type="button" variant="outline">
      Back to the page
    </Button>
  )
  if (located?.kind === 'missing' || located?.kind === 'failed') {
    return (
      <PageNotice heading="Couldn’t open this" icon={<FileQuestionMark />} text={missedPathNotice(located)}>
        {load ? again : back}
      </PageNotice>
    )
  }
  if (!load) return null
  const { code, heading, summary } = failedLoadCopy(load)
  if (certificate !== undefined) {
    return (
      <PageNotice
        code={code}
        heading="The connection to this site isn’t private"
        icon={<ShieldAlert />}
        text={certificateProblemOf(certificate)}
      >
        {again}
        <Button onClick={() => void trust()} size="sm" type="button" variant="ghost">
          Continue
        </Button>
      </PageNotice>
    )
  }
  return (
    <PageNotice code={code} heading={heading} icon={<Globe />} text={summary}>
      {again}
    </PageNotice>
  )
}
