#!/usr/bin/python3
"""A program that has a file signed through the PKCS#11 module, with a client library that is not ours.

    sign_with_module.py MODULE FILE

Asks for the PIN. Writes FILE.sig and the signer's FILE.cer, to be checked with

    openssl x509 -in FILE.cer -noout -pubkey | openssl dgst -sha256 -verify /dev/stdin -signature FILE.sig FILE
"""
import getpass
import sys
from pathlib import Path

import PyKCS11


def sign(module, file):
    library = PyKCS11.PyKCS11Lib()
    library.load(module)
    slots = library.getSlotList(tokenPresent=True)
    if not slots:
        sys.exit("no token")
    session = library.openSession(slots[0])
    session.login(getpass.getpass("PIN: ") if sys.stdin.isatty() else input())
    try:
        (key,) = session.findObjects([(PyKCS11.CKA_CLASS, PyKCS11.CKO_PRIVATE_KEY)])
        (certificate,) = session.findObjects([(PyKCS11.CKA_CLASS, PyKCS11.CKO_CERTIFICATE)])
        signature = session.sign(key, Path(file).read_bytes(), PyKCS11.Mechanism(PyKCS11.CKM_SHA256_RSA_PKCS))
        Path(file + ".sig").write_bytes(bytes(signature))
        Path(file + ".cer").write_bytes(bytes(session.getAttributeValue(certificate, [PyKCS11.CKA_VALUE])[0]))
    finally:
        session.closeSession()


if len(sys.argv) != 3:
    sys.exit(__doc__)
try:
    sign(*sys.argv[1:])
except PyKCS11.PyKCS11Error as error:
    sys.exit(str(error))
