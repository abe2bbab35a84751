import { createHash, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer as createWebServer } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { createServer as createTlsServer } from 'node:tls';
import { listen } from '../common/listen.ts';

/** An HTTPS proxy that connects all host names of Feishu to a local web server. */
export interface FeishuProxy {
  /** The variables that make the app use the proxy, and trust its certificate. */
  readonly environment: Readonly<Record<string, string>>;
  /** The arguments that do the same for the app's browser. */
  readonly browserArguments: readonly string[];
  /** The destinations that clients have asked for, as "host:port". */
  readonly tunnels: readonly string[];
  close(): void;
}

const FEISHU = /(^|\.)feishu\.cn:443$/;
const CERTIFICATE = join(import.meta.dirname, 'certificate.pem');
const KEY = join(import.meta.dirname, 'key.pem');

export async function startFeishuProxy(port: number): Promise<FeishuProxy> {
  const cert = readFileSync(CERTIFICATE);
  const streams = new Set<Duplex>();
  const tunnels: string[] = [];

  function link(near: Duplex, far: Duplex): void {
    near.pipe(far).pipe(near);
    for (const [end, other] of [
      [near, far],
      [far, near],
    ] as const) {
      streams.add(end);
      end.on('error', () => {});
      end.once('close', () => {
        streams.delete(end);
        // After a regular end, the last bytes may still be on their way.
        if (end.readableEnded) other.end(() => other.destroy());
        else other.destroy();
      });
    }
  }

  const secure = createTlsServer({ cert, key: readFileSync(KEY) }, (socket) =>
    link(socket, connect(port, '127.0.0.1')),
  );
  const securePort = await listen(secure);

  const proxy = createWebServer((_request, response) => void response.writeHead(502).end());
  proxy.on('connect', ({ url = '' }, socket, head) => {
    tunnels.push(url);
    const [host = '', number] = url.split(':');
    const far = FEISHU.test(url) ? connect(securePort, '127.0.0.1') : connect(Number(number), host);
    far.once('connect', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      far.write(head);
    });
    link(socket, far);
  });
  const proxyPort = await listen(proxy);

  const publicKey = new X509Certificate(cert).publicKey.export({ type: 'spki', format: 'der' });
  const fingerprint = createHash('sha256').update(publicKey).digest('base64');
  return {
    environment: {
      https_proxy: `http://127.0.0.1:${proxyPort}`,
      NODE_EXTRA_CA_CERTS: CERTIFICATE,
    },
    browserArguments: [
      `--ignore-certificate-errors-spki-list=${fingerprint}`,
      // The browser ignores the proxy variable if the desktop has its own proxy settings.
      `--host-resolver-rules=MAP *.feishu.cn 127.0.0.1:${securePort}`,
    ],
    tunnels,
    close() {
      for (const end of streams) end.destroy();
      secure.close();
      proxy.close();
      proxy.closeAllConnections();
    },
  };
}
