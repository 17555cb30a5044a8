/*
 * Checks what becomes of the private host's addresses when text leaves the app, first for single
 * addresses and then within HTML and Markdown. The second table relies on the same sample picture,
 * which lasts as a file address, and icon, which doesn't last.
 */
import { expect, test } from 'vitest'
import { lastingAddress, withLastingAddresses } from './lasting-addresses.ts'

const BASE = `https://files.localhost:47100/${'f0'.repeat(32)}`
const PICTURE = `${BASE}/at/computer-file/home/ann/a%20(1).png?version=5`
const ICON = `${BASE}/at/site-icon/a.example?theme=dark`

// The scheme and port don't matter for recognising the host. A thumbnail's address lasts for the
// .tif but not for the .pdf.
test.each([
  ['https://a.example/b.png', 'https://a.example/b.png'],
  [PICTURE, 'file:///home/ann/a%20%281%29.png'],
  [PICTURE.replace('https', 'http').replace('47100', '5'), 'file:///home/ann/a%20%281%29.png'],
  [`${BASE}/at/computer-file/home/ann/scan.tif?thumbnail=4096&theme=light`, 'file:///home/ann/scan.tif'],
  [`${BASE}/at/computer-file/home/ann/a.pdf?thumbnail=64&theme=light`, undefined],
  [ICON, undefined],
  [`${BASE}/port/window-1`, undefined],
])('%s lasts as %s', (address, lasting) => expect(lastingAddress(address)).toBe(lasting))

// A picture without a lasting address goes as a whole, not just its address. The ">" inside a
// quoted alt must not end the tag, and backslashes before brackets are removed before the address
// is read. The last row names the host without a scheme, so it matches no pattern and stays.
test.each([
  // As browsers and editors write it.
  [`<p><img alt="" src="${ICON.replace('&', '&amp;')}"><a href="https://a.example">a</a></p>`, '<p><a href="https://a.example">a</a></p>'],
  [`<img alt="a > b" class="x" src="${PICTURE}">`, '<img alt="a > b" class="x" src="file:///home/ann/a%20%281%29.png">'],
  [`<img src='${ICON}'><img src="b.png">`, '<img src="b.png">'],
  // As notes have it.
  [`See ![](${ICON})[a](https://a.example).`, 'See [a](https://a.example).'],
  [`![A \\] b](${PICTURE} "Title") c`, '![A \\] b](file:///home/ann/a%20%281%29.png "Title") c'],
  [`![](${PICTURE.replace('(', '\\(').replace(')', '\\)')})`, '![](file:///home/ann/a%20%281%29.png)'],
  [
    `![](<${PICTURE}>) and [the file](${PICTURE})`,
    '![](<file:///home/ann/a%20%281%29.png>) and [the file](file:///home/ann/a%20%281%29.png)',
  ],
  [`[a]: ${PICTURE}\n`, '[a]: file:///home/ann/a%20%281%29.png\n'],
  ['files.localhost is a host', 'files.localhost is a host'],
])('no text keeps an address of the private host: %s', (text, lasting) => expect(withLastingAddresses(text)).toBe(lasting))
