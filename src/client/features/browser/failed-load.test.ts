/*
 * Checks the words shown for a page that failed to load, from the address and either an HTTP
 * status or a network error. It also checks which certificate problem is named and which error
 * codes count as certificate errors.
 */
import { expect, test } from 'vitest'
import { certificateProblemOf, failedLoadCopy, isCertificateError } from './failed-load.ts'

// The rows show that a net:: prefix is dropped, that an empty description gives way to the number,
// as in “Error -999”, and that an address that can't be parsed is shown as it is.
test.each([
  [
    { url: 'https://a.test:81/x', httpStatus: 404 },
    'HTTP ERROR 404',
    'This a.test page can’t be found',
    'There’s no page at https://a.test:81/x.',
  ],
  [
    { url: 'https://a.test/', httpStatus: 401 },
    'HTTP ERROR 401',
    'This page isn’t working',
    'If this keeps happening, contact the site’s owner.',
  ],
  [
    { url: 'https://a.test/', errorCode: -105, errorDescription: 'net::ERR_NAME_NOT_RESOLVED' },
    'ERR_NAME_NOT_RESOLVED',
    'This page can’t be reached',
    'There’s no site named a.test. Check the address for a typo.',
  ],
  [
    { url: 'file:///home/me/a.html', errorCode: -6, errorDescription: 'ERR_FILE_NOT_FOUND' },
    'ERR_FILE_NOT_FOUND',
    'This file can’t be found',
    'There’s nothing at file:///home/me/a.html.',
  ],
  [
    { url: 'no address', errorCode: -999, errorDescription: '' },
    'Error -999',
    'This page isn’t available',
    'The page at no address might be down right now, or it may have moved to a new address.',
  ],
])('%j is shown as %s', (failure, code, heading, summary) => {
  expect(failedLoadCopy(failure)).toEqual({ code, heading, summary })
})

test('only the first problem with a certificate is shown', () => {
  // The date problem wins although it stands second, so the order in the text doesn't decide.
  expect(certificateProblemOf('ERR_CERT_AUTHORITY_INVALID,ERR_CERT_DATE_INVALID')).toContain('expired')
  expect(certificateProblemOf('ERR_CERT_WEAK_KEY')).toContain('Something is wrong')
  // -200 still counts, and -300 no longer does.
  expect([-200, -207, -300, -105].map(isCertificateError)).toEqual([true, true, false, false])
})
