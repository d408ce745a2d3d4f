#!/usr/bin/env bash
# Fuzzes what comes from medical devices. What it finds belongs in the tests as a case.
#   fuzz.sh hl7 [SECONDS]     the HL7 reader
#   fuzz.sh dicom [SECONDS]   the attributes and pictures of DICOM files
target=${1:?hl7 or dicom} seconds=${2:-}
source "$(dirname "$0")/../../support/fuzzing.sh"

# One small picture in each of the ways in which files have them.
dicom_seeds() {
  ffmpeg -v error -y -f lavfi -i testsrc=size=16x16 -frames:v 1 a.jpg
  ffmpeg -v error -y -f lavfi -i testsrc=size=16x16 -frames:v 1 -c:v jpeg2000 -format j2k -f image2 a.j2k
  img2dcm a.jpg jpeg.dcm
  dcmdjpeg jpeg.dcm raw.dcm
  dcmcrle raw.dcm rle.dcm
  dcmcjpls raw.dcm ls.dcm
  {
    printf '(0002,0010) UI =JPEG2000\n'
    dcmdump +L raw.dcm | sed '/PixelData/,$d; /^(0002/d; /^#/d'
    printf '(7fe0,0010) OB (PixelSequence #=2)\n(fffe,e000) pi (no value available)\n(fffe,e000) pi =a.j2k\n'
    printf '(fffe,e0dd) na (SequenceDelimitationItem)\n'
  } >a.dump
  dump2dcm a.dump jpeg2000.dcm
  rm a.*
}

if [ $target = hl7 ]; then
  build_fuzzer hl7 tests/control/medical/hl7_fuzzer.cpp companions/medical/{hl7/reader,text}.cpp
  printf '\vMSH|^~\\&|A|B|C|D|1||RSP^K22|1|P|2.5||||||8859/2\rMSA|AA|ID42\rQAK|ID42|OK\rPID|1||7||\xE1\r\x1c\r' >build-fuzz/hl7/corpus/seed
else
  build_fuzzer dicom tests/control/medical/dicom_fuzzer.cpp \
    companions/medical/dicom/{compressed_pixels,dataset_text,jpeg2000,rendering,toolkit}.cpp companions/medical/text.cpp
  (cd build-fuzz/dicom/corpus && dicom_seeds)
fi
fuzz "$target" "$seconds"
