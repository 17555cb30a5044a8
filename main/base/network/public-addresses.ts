import { BlockList, isIP } from 'node:net'
import os from 'node:os'

// What counts as the internet. A server on this computer or its network may act on a mere request, so pages must not make the app send one.

const LOCAL_ENDINGS = /\.(?:localhost|local|internal|lan|home\.arpa)$/

/** Whether an address names a page on the internet, judged by its spelling alone. Use `isPublicAddress` to check where its name leads. */
export function isPublicPage(address: string): boolean {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false
  const host = url.hostname.toLowerCase().replace(/\.$/, '')
  if (!host.includes('.') || host.startsWith('[') || LOCAL_ENDINGS.test(host)) return false
  return isIP(host) === 0 || !isNear(host)
}

/** Networks that are near this computer. An IP address in a page's address may not be in one of them. */
const NEAR = ['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16']
/** All other networks in which no internet server can be. */
const RESERVED = ['192.0.0.0/24', '192.0.2.0/24', '198.18.0.0/15', '198.51.100.0/24', '203.0.113.0/24', '224.0.0.0/3']
const RESERVED_6 = [
  // Includes the ranges through which computers with only IPv4 were once reached.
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
/** This computer itself, and devices on the same cable. */
const OWN = ['0.0.0.0/8', '127.0.0.0/8', '169.254.0.0/16', '::/96', 'fe80::/10']

const isNear = inAny(NEAR)
const isOwn = inAny(OWN)
const isOwnNetwork = inAny([...NEAR, '::1/128', 'fc00::/7', 'fe80::/10'])
const isReserved = inAny([...NEAR, ...RESERVED, ...RESERVED_6])

/** Whether an IP address can be that of a server on the internet. */
export const isPublicAddress = (address: string): boolean => isIP(address) !== 0 && !isReserved(address)
/** Whether an IP address belongs to this computer or to a device in the person's own network. */
export const isInOwnNetwork = (address: string): boolean => isIP(address) !== 0 && isOwnNetwork(address)
/** Whether an IP address at least belongs to another computer. */
export const isOtherComputer = (address: string): boolean => isIP(address) !== 0 && !isOwn(address)

/** Whether the page at an address comes from this computer. */
export function isFromThisComputer(address: string): boolean {
  // A page that a site wrote itself has that site's origin.
  const host = URL.parse(URL.parse(address)?.origin ?? '')?.hostname.replace(/^\[|\]$/g, '')
  if (!host || /(?:^|\.)localhost$/.test(host)) return true
  const isItsOwn = () => Object.values(os.networkInterfaces()).some((all) => all?.some((one) => one.address === host))
  return isIP(host) !== 0 && (!isOtherComputer(host) || isItsOwn())
}

function inAny(networks: readonly string[]): (address: string) => boolean {
  let list: BlockList | undefined
  return (address) => (list ??= blockList(networks)).check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
}

function blockList(networks: readonly string[]): BlockList {
  const list = new BlockList()
  for (const network of networks) {
    const [start, bits] = network.split('/')
    if (isIP(start) === 6) list.addSubnet(start, Number(bits), 'ipv6')
    else {
      list.addSubnet(start, Number(bits), 'ipv4')
      // Networks without IPv4 write its addresses like this.
      list.addSubnet(`64:ff9b::${start}`, 96 + Number(bits), 'ipv6')
    }
  }
  return list
}
