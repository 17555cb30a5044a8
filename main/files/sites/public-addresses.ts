import { BlockList, isIP } from 'node:net'

// What counts as out on the internet. A server on this computer or its network answers a request by doing whatever it does with one.

const LOCAL_ENDINGS = /\.(?:localhost|local|internal|lan|home\.arpa)$/

/** Whether an address names a page out on the internet, by its spelling alone. Where its name leads is for `isPublicAddress`. */
export function isPublicPage(address: string): boolean {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false
  const host = url.hostname.toLowerCase().replace(/\.$/, '')
  if (!host.includes('.') || host.startsWith('[') || LOCAL_ENDINGS.test(host)) return false
  return isIP(host) === 0 || !isNear(host)
}

/** Networks that a number in a page's address may not lie in. */
const NEAR = ['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16']
/** All others of which no server on the internet has one. */
const RESERVED = ['192.0.0.0/24', '192.0.2.0/24', '198.18.0.0/15', '198.51.100.0/24', '203.0.113.0/24', '224.0.0.0/3']
const RESERVED_6 = [
  // Those by which computers without the new version were once reached are among them.
  '::/96',
  '64:ff9b:1::/48',
  '100::/64',
  '2001::/32',
  '2001:db8::/32',
  '2002::/16',
  'fc00::/7',
  'fe80::/10',
  'fec0::/10',
  'ff00::/8',
]
/** This computer, and what is plugged into the same cable. */
const OWN = ['0.0.0.0/8', '127.0.0.0/8', '169.254.0.0/16', '::/96', 'fe80::/10']

const isNear = inAny(NEAR)
const isOwn = inAny(OWN)
const isReserved = inAny([...NEAR, ...RESERVED, ...RESERVED_6])

/** Whether a number that a name leads to is a server's on the internet. */
export const isPublicAddress = (address: string): boolean => isIP(address) !== 0 && !isReserved(address)
/** Whether it is at least another computer's. */
export const isOtherComputer = (address: string): boolean => isIP(address) !== 0 && !isOwn(address)

function inAny(networks: readonly string[]): (address: string) => boolean {
  const list = new BlockList()
  for (const network of networks) {
    const [start, bits] = network.split('/')
    if (isIP(start) === 6) list.addSubnet(start, Number(bits), 'ipv6')
    else {
      list.addSubnet(start, Number(bits), 'ipv4')
      // In a network without the old version, this is how its addresses are written.
      list.addSubnet(`64:ff9b::${start}`, 96 + Number(bits), 'ipv6')
    }
  }
  return (address) => list.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
}
