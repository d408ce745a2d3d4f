"""Reads DICOM with pydicom.
  read_dicom.py attributes FILE...   lines of Keyword=value, from every level
  read_dicom.py stream FILE TO       writes the one fragment of the pixel data
  read_dicom.py members DICOMDIR     the instance UID of every file that it lists, as that file has it
  read_dicom.py compare FILE...      each FILE's attributes with FILE.json; prints the differences
  read_dicom.py split FILE TO        writes it with each compressed frame in three fragments, and without their offsets
  read_dicom.py bomb FILE TO         writes 300 KB after the deflated FILE's header, which inflate to 300 MB
"""
import json
import sys
import zlib

import pydicom
import pydicom.encaps
import pydicom.fileset

action, *paths = sys.argv[1:]
if action == "attributes":
    for path in paths:
        dataset = pydicom.dcmread(path, defer_size=100000, stop_before_pixels=True)
        for attribute in [*dataset.file_meta, *dataset.iterall()]:
            if attribute.VR not in ("SQ", "OB"):
                print(f"{attribute.keyword}={attribute.value}")
elif action == "stream":
    [fragment] = pydicom.encaps.decode_data_sequence(pydicom.dcmread(paths[0]).PixelData)
    with open(paths[1], "wb") as stream:
        stream.write(fragment)
elif action == "members":
    for member in pydicom.fileset.FileSet(paths[0]):
        print(member.load().SOPInstanceUID)
elif action == "split":
    dataset = pydicom.dcmread(paths[0])
    frames = list(pydicom.encaps.generate_pixel_data_frame(dataset.PixelData, dataset.NumberOfFrames))
    dataset.PixelData = pydicom.encaps.encapsulate(frames, fragments_per_frame=3, has_bot=False)
    dataset.save_as(paths[1])
elif action == "bomb":
    with open(paths[0], "rb") as source, open(paths[1], "wb") as bomb:
        header = source.read(144 + pydicom.dcmread(paths[0]).file_meta.FileMetaInformationGroupLength)
        deflate = zlib.compressobj(9, zlib.DEFLATED, -15)
        value = b"\x09\0\x10\x10OB\0\0" + (300 << 20).to_bytes(4, "little")
        bomb.write(header + deflate.compress(value) + b"".join(deflate.compress(bytes(1 << 20)) for _ in range(300)))
        bomb.write(deflate.flush())
elif action == "compare":
    for path in paths:
        with open(path + ".json", encoding="utf-8") as text:
            ours = pydicom.Dataset.from_json(json.load(text))
        theirs = pydicom.dcmread(path)
        for a, b in zip(ours.iterall(), (e for e in theirs.iterall() if e.tag.element), strict=True):
            if a.VR not in ("SQ", "OB", "OW", "UN") and b.keyword != "SpecificCharacterSet" and (a.VM or b.VM):
                if (a.tag, a.value) != (b.tag, b.value) and (b.VR != "FL" or abs(a.value / b.value - 1) > 1e-6):
                    print(path, a, b)
