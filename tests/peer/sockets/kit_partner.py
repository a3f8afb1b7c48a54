# The other end for sockets_test. It sends back what it is sent, in upper case, on a flow that answers the sender's.
#   kit_partner.py serve           prints its port, and waits for a session
#   kit_partner.py call PORT ID    opens a session to that peer and greets it
import sys

import peerkit as kit

peer = kit.Peer(server=sys.argv[1] == 'serve')
if sys.argv[1] == 'serve':
    print(peer.port, flush=True)
    while not peer.sessions:
        peer.step(1)
    session, = peer.sessions.values()
else:
    while not (session := peer.connect(('127.0.0.1', int(sys.argv[2])), kit.opt(0x0f, bytes.fromhex(sys.argv[3])))):
        pass
    session.send(kit.data(7, 1, b'greeting', metadata=0))

while chunk := session.recv(60):
    kind, body = chunk
    if kind == 0x4c:
        sys.exit(0)
    if kind == 0x10:
        flow, at = kit.unvlu(body, 1)
        number, at = kit.unvlu(body, at)
        _, at = kit.unvlu(body, at)
        text = kit.opts(body[at:])[1] if body[0] & 0x80 else body[at:]
        session.send(kit.ack(flow, number), kit.data(8, number, text.upper(), metadata=3, answers=flow))
sys.exit('the session was not closed')
