#include "codec/avc/core/avc_decoder.h"

namespace tessel {
namespace {

// Stops the decoder and ends all waits. For threads that wait for a token, Await returns false. Threads that wait for
// rows continue, because every picture stops after its current row and then publishes all of its rows.
void AVCDEC_AbortAll(AvcDecoder& decoder) {
  JobPool_Stop(decoder.pool);
  decoder.abort_word = true;
  decoder.parse_token.Abort();
  decoder.output_token.Abort();
}

}  // namespace

void AVCDEC_DecodePictureJob(AvcDecoder& decoder, int thread, JobNode node) {
  AvcPictureJob& job = *decoder.contexts[thread];
  if (!decoder.parse_token.Await(node.number)) return;
  CodecResult result = AVCDEC_DecodeAccessUnit(decoder, job, *node.io);
  if (result == CODEC_ERR_BITSTREAM && job.unit.is_reference && !decoder.tolerate_errors) result = kAvcStopped;

  // Earlier pictures get their callbacks first, even if this one has failed.
  if (!decoder.output_token.Await(node.number)) return;
  if (result == kAvcStopped) AVCDEC_AbortAll(decoder);
  JobPool_Retire(decoder.pool);
  if (decoder.output_callback != nullptr) {
    decoder.output_callback(result, node.io, &decoder, thread, decoder.output_user);
  }
  if (result == kAvcStopped) return;
  AVCDEC_ReleaseFrameStores(decoder.store_list, job.unit.released_stores);
  decoder.output_token.Pass();
}

}  // namespace tessel
