// What blocked requests are answered with where a page would break without an answer. For names that are not here, the engine has the
// smallest file of their kind.

const of = (name: string, contentType: string, body: string, ...aliases: string[]) => ({ name, aliases, contentType, body })
const GIF = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

export const REDIRECTS = [
  of('noop.js', 'application/javascript', '(() => {})()', 'noopjs', 'blank-js'),
  of('noop.css', 'text/css', ' ', 'noopcss', 'blank-css'),
  of('noop.txt', 'text/plain', ' ', 'nooptext', 'blank-text', 'empty'),
  of('noop.json', 'application/json', '{}', 'noopjson'),
  of('noop.html', 'text/html', '<!doctype html>', 'noopframe', 'blank-html'),
  of('noop-vast2.xml', 'text/xml', '<VAST version="2.0"></VAST>', 'noopvast-2.0'),
  of('noop-vast3.xml', 'text/xml', '<VAST version="3.0"></VAST>', 'noopvast-3.0'),
  of('noop-vast4.xml', 'text/xml', '<VAST version="4.0"></VAST>', 'noopvast-4.0'),
  of('1x1.gif', 'image/gif;base64', GIF, '1x1-transparent.gif', '1x1-transparent-gif'),
]
