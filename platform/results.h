/* How operations of the platform API end: result codes, their texts, and each thread's last error.
 *
 *     if (qpiPropertySetInteger(map, QPI_MAP_INSTANCE, 0, 7) != QPI_SUCCESS) {
 *         const char* text;
 *         const char* function;
 *         qpiGetLastError(&text, &function, NULL);
 *     }
 *
 * 0 is success, 1 and 2 tell how reading went, negative codes are errors. A success leaves the last error as it is;
 * reading it resets it. In C++ the classes throw a CQpiException, which the functions turn into code and last error.
 */
#pragma once

#include "host/export.h"

/* In the order in which codes are looked up. */
#define QPI_RESULTS(RESULT)                                                              \
    RESULT(QPI_UNKNOWN_ERROR, -1, "Unknown error code")                                  \
    RESULT(QPI_SUCCESS, 0, "Success")                                                    \
    RESULT(QPI_NO_DATA, 1, "No data was found")                                          \
    RESULT(QPI_ALL_DATA, 2, "All data was retrieved")                                    \
    RESULT(QPI_EXCEPTION, -2, "Exception occurred")                                      \
    RESULT(QPI_FUNCTION_FAILED, -3, "Function failed")                                   \
    RESULT(QPI_INVALID_PROPERTY, -4, "Invalid property specified")                       \
    RESULT(QPI_TYPE_MISMATCH, -5, "Property type mismatch")                              \
    RESULT(QPI_PROPERTY_NOT_SET, -6, "Property not set")                                 \
    RESULT(QPI_INVALID_INDEX, -7, "Invalid index")                                       \
    RESULT(QPI_NULL_ARGUMENT, -8, "Null argument")                                       \
    RESULT(QPI_INVALID_ARGUMENT, -9, "Invalid argument")                                 \
    RESULT(QPI_NO_MEMORY, -10, "Failed to allocate memory")                              \
    RESULT(QPI_NO_PROPERTIES, -11, "No properties defined for the object")               \
    RESULT(QPI_INVALID_TYPE, -12, "Invalid type specified")                              \
    RESULT(QPI_CONNECTION_FAILED, -13, "Connection failed")                              \
    RESULT(QPI_FILE_OPEN_FAILED, -14, "File open failed")                                \
    RESULT(QPI_FILE_WRITE_FAILED, -15, "File write failed")                              \
    RESULT(QPI_FILE_READ_FAILED, -16, "File read failed")                                \
    RESULT(QPI_FILE_POSITION_FAILED, -17, "File position function failed")               \
    RESULT(QPI_INVALID_OBJECT, -18, "Invalid object specified")                          \
    RESULT(QPI_NULL_OBJECT, -19, "Null object specified")                                \
    RESULT(QPI_ILLEGAL_CALL, -20, "Illegal function call")                               \
    RESULT(QPI_END_OF_FILE, -21, "Unexpected end-of-file")                               \
    RESULT(QPI_ONE_TOP_LEVEL, -22, "Only one top level element allowed")                 \
    RESULT(QPI_NOT_TOP_LEVEL, -23, "Not a top level element")                            \
    RESULT(QPI_THIRD_PARTY_FAILED, -24, "3rd party function failed")                     \
    RESULT(QPI_NOT_RESIZABLE, -25, "Attempt was made to resize non-resizable memory")    \
    RESULT(QPI_MAP_RUN_FAILED, -26, "Running map failed")                                \
    RESULT(QPI_MAP_LOAD_FAILED, -27, "Loading map failed")                               \
    RESULT(QPI_NO_SUCH_ITEM, -28, "Item requested does not exist")                       \
    RESULT(QPI_LIBRARY_LOAD_FAILED, -29, "Failed to load library")                       \
    RESULT(QPI_INVALID_SEEK, -30, "Invalid seek performed")                              \
    RESULT(QPI_DATA_CUT, -31, "Buffer too small - data trucated")                        \
    RESULT(QPI_NO_PARENT, -32, "Object has no parent")                                   \
    RESULT(QPI_XML_SYNTAX, -201, "XML: Syntax error")                                    \
    RESULT(QPI_XML_TAGS_MISMATCH, -202, "XML: Tags mismatch")                            \
    RESULT(QPI_XML_INTERNAL, -203, "XML: Internal error")                                \
    RESULT(QPI_XML_END_OF_BUFFER, -204, "XML: Illegal end of buffer")                    \
    RESULT(QPI_XML_NO_TOP_LEVEL, -205, "XML: Missing top level element")                 \
    RESULT(QPI_XML_INVALID_TOP_LEVEL, -206, "XML: Invalid top level element")            \
    RESULT(QPI_XML_MANY_TOP_LEVEL, -207, "XML: Multiple top level elements not allowed") \
    RESULT(QPI_XML_INVALID_ELEMENT, -208, "XML: Invalid element")                        \
    RESULT(QPI_XML_INVALID_END_TAG, -209, "XML: Invalid end tag")                        \
    RESULT(QPI_NOT_SUPPORTED, -33, "Action not supported")                               \
    RESULT(QPI_XML_LIBRARY_FAILED, -34, "Xerces function failed")                        \
    RESULT(QPI_INVALID_CARD_NUMBER, -35, "Invalid card number specified")                \
    RESULT(QPI_INVALID_CARD_DIRECTION, -36, "Invalid card direction specified")          \
    RESULT(QPI_XML_OTHER_OBJECT, -37, "Provided XML does not match object")              \
    RESULT(QPI_INVALID_PROPERTY_ID, -38, "Invalid property ID specified")                \
    RESULT(QPI_INVALID_PROPERTY_TYPE, -39, "Invalid property type specified")

enum {
#define QPI_RESULT_CONSTANT(constant, code, text) constant = code,
    QPI_RESULTS(QPI_RESULT_CONSTANT)
#undef QPI_RESULT_CONSTANT
};

/* One row of a caller's own codes. The table is not copied: it must outlive every error made from it. The texts above
 * always win. */
typedef struct QPI_ERR_MSG {
    int code;
    const char* text;
} QPI_ERR_MSG;

#ifdef __cplusplus
extern "C" {
#endif

/* The text of one of the codes above, else "Unknown error code". */
WEFT_EXPORT const char* qpiErrorGetText(int code);
WEFT_EXPORT void qpiSetLastError(int code, const char* function, const QPI_ERR_MSG* table, unsigned count);
/* Each argument may be null. With a code that is not the last error's, the text is that code's, and the function is
 * "Not available". */
WEFT_EXPORT void qpiGetLastError(const char** text, const char** function, const int* code);

#ifdef __cplusplus
}

#include <exception>

/// A failed operation. Text and function name are constants that nobody owns.
class WEFT_EXPORT CQpiException : public std::exception {
  public:
    explicit CQpiException(int code = QPI_UNKNOWN_ERROR, const char* function = nullptr);
    CQpiException(int code, const char* function, const QPI_ERR_MSG* table, unsigned count);

    int GetRC() const { return code_; }
    const char* GetText() const { return text_; }
    const char* GetFunc() const { return function_; }
    const char* what() const noexcept override { return text_; }

    static const char* _Lookup(int code, const QPI_ERR_MSG* table = nullptr, unsigned count = 0);

  private:
    int code_;
    const char* text_;
    const char* function_;
};

/// The calling thread's last error from now on. Never throws.
WEFT_EXPORT void QpiSetLastException(const CQpiException& exception);
WEFT_EXPORT void QpiSetLastException(int code, const char* function, const QPI_ERR_MSG* table, unsigned count);

#endif
